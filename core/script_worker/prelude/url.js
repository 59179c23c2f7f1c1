const kSpecialPorts = {"http:": "80", "https:": "443", "ws:": "80", "wss:": "443", "ftp:": "21"};
const kUrl = new RegExp(
    "^([a-z][a-z0-9+.-]*:)" +
    "(?://(?:([^:@/?#]*)(?::([^@/?#]*))?@)?(\\[[^\\]/?#]*\\]|[^:/?#]*)(?::(\\d*))?(?=[/?#]|$)|(?!//))" +
    "([^?#]*)(\\?[^#]*)?(#.*)?$", "is");

function splitUrl(text) {
    const [found, protocol, username, password, host, port, path, search, hash] =
        kUrl.exec(text) || [];
    if (found === undefined) return null;
    return {protocol: protocol.toLowerCase(), username, password, host, port, path, search, hash};
}

function withoutDots(path) {
    const kept = [];
    for (const segment of path.split("/")) {
        if (segment === "..") {
            if (kept.length > 1) kept.pop();
        } else if (segment !== ".") {
            kept.push(segment);
        }
    }
    if (/\/\.\.?$/.test(path)) kept.push("");
    return kept.join("/");
}

function resolveUrl(text, base) {
    if (splitUrl(text)) return text;
    const from = new URL(base);
    const origin = from.protocol + "//" + userPart(from) + from.host;
    if (text.startsWith("//")) return from.protocol + text;
    if (text.startsWith("/")) return origin + withoutDots(text);
    if (text.startsWith("?")) return origin + from.pathname + text;
    if (text === "" || text.startsWith("#")) return origin + from.pathname + from.search + text;
    const folder = from.pathname.slice(0, from.pathname.lastIndexOf("/") + 1);
    return origin + withoutDots(folder + text);
}

function userPart(url) {
    if (url.username === "") return "";
    return url.username + (url.password === "" ? "" : ":" + url.password) + "@";
}

const withLead = (lead, text) => text === "" || text === lead ? "" : text.startsWith(lead) ? text : lead + text;

class URL {
    #protocol; #username; #password; #hostname; #port; #pathname; #search; #hash;
    #parameters = new URLSearchParams();  // the same one as long as the URL

    constructor(url, base) {
        follow(this.#parameters, written => { this.#search = withLead("?", written); });
        this.#read(url, base);
    }

    #read(url, base) {
        let text = String(url).trim();
        if (base !== undefined) text = resolveUrl(text, String(base));
        const parts = splitUrl(text);
        const isSpecial = parts !== null && parts.protocol in kSpecialPorts;
        if (parts === null || (isSpecial && parts.host === undefined))
            throw new TypeError("Invalid URL: " + url);
        const host = parts.host || "";
        this.#protocol = parts.protocol;
        this.#username = parts.username || "";
        this.#password = parts.password || "";
        this.#hostname = isSpecial ? host.toLowerCase() : host;
        this.port = parts.port || "";
        this.#pathname = !isSpecial ? parts.path : parts.path === "" ? "/" : withoutDots(parts.path);
        this.#hash = withLead("#", parts.hash || "");
        this.search = parts.search || "";
    }

    get protocol() { return this.#protocol; }
    set protocol(value) {
        const text = String(value).toLowerCase();
        this.#protocol = text.endsWith(":") ? text : text + ":";
    }
    get username() { return this.#username; }
    set username(value) { this.#username = String(value); }
    get password() { return this.#password; }
    set password(value) { this.#password = String(value); }
    get hostname() { return this.#hostname; }
    set hostname(value) { this.#hostname = String(value); }
    get port() { return this.#port; }
    set port(value) {
        const text = String(value);
        this.#port = text === kSpecialPorts[this.#protocol] ? "" : text;
    }
    get host() { return this.#hostname + (this.#port === "" ? "" : ":" + this.#port); }
    set host(value) {
        const [hostname, port] = String(value).split(":");
        this.#hostname = hostname;
        if (port !== undefined) this.port = port;
    }
    get origin() { return this.#protocol + "//" + this.host; }
    get pathname() { return this.#pathname; }
    set pathname(value) {
        const text = String(value);
        this.#pathname = text.startsWith("/") ? text : "/" + text;
    }
    get search() { return this.#search; }
    set search(value) {
        this.#search = withLead("?", String(value));
        readAgain(this.#parameters, this.#search);
    }
    get searchParams() { return this.#parameters; }
    get hash() { return this.#hash; }
    set hash(value) { this.#hash = withLead("#", String(value)); }
    get href() {
        return this.#protocol + "//" + userPart(this) + this.host + this.#pathname + this.#search +
            this.#hash;
    }
    set href(value) { this.#read(value); }

    toString() { return this.href; }
    toJSON() { return this.href; }
}

function decodeParameter(text) {
    try {
        return decodeURIComponent(text.replaceAll("+", " "));
    } catch (error) {
        return text;
    }
}

function readParameters(text) {
    return text.replace(/^\?/, "").split("&").filter(piece => piece !== "").map(piece => {
        const at = piece.indexOf("=");
        const [name, value] = at < 0 ? [piece, ""] : [piece.slice(0, at), piece.slice(at + 1)];
        return [decodeParameter(name), decodeParameter(value)];
    });
}

function encodeParameter(text) {
    return encodeURIComponent(wellFormed(text)).replaceAll("%20", "+")
        .replace(/[!'()~]/g, sign => "%" + sign.charCodeAt(0).toString(16).toUpperCase());
}

let follow;     // a list of parameters: calls back with its text when a script changes it
let readAgain;  // takes another text in place of what it has

class URLSearchParams {
    #pairs = [];
    #changed = () => {};

    static {
        follow = (parameters, changed) => { parameters.#changed = changed; };
        readAgain = (parameters, text) => { parameters.#pairs = readParameters(text); };
    }

    constructor(from) {
        if (from === undefined || from === null) return;
        if (typeof from === "object" && typeof from[Symbol.iterator] === "function") {
            for (const pair of from) this.#pairs.push([String(pair[0]), String(pair[1])]);
        } else if (typeof from === "object") {
            for (const name of Object.keys(from)) this.#pairs.push([name, String(from[name])]);
        } else {
            this.#pairs = readParameters(String(from));
        }
    }

    append(name, value) {
        this.#pairs.push([String(name), String(value)]);
        this.#changed(this.toString());
    }
    delete(name) {
        name = String(name);
        this.#pairs = this.#pairs.filter(pair => pair[0] !== name);
        this.#changed(this.toString());
    }
    get(name) {
        name = String(name);
        const pair = this.#pairs.find(pair => pair[0] === name);
        return pair === undefined ? null : pair[1];
    }
    getAll(name) {
        name = String(name);
        return this.#pairs.filter(pair => pair[0] === name).map(pair => pair[1]);
    }
    has(name) { return this.get(name) !== null; }
    set(name, value) {
        name = String(name);
        const first = this.#pairs.findIndex(pair => pair[0] === name);
        if (first < 0) return this.append(name, value);
        this.#pairs = this.#pairs.filter((pair, index) => index <= first || pair[0] !== name);
        this.#pairs[first] = [name, String(value)];
        this.#changed(this.toString());
    }
    sort() {
        this.#pairs.sort((a, b) => a[0] < b[0] ? -1 : a[0] > b[0] ? 1 : 0);
        this.#changed(this.toString());
    }
    forEach(callback, self) {
        for (const [name, value] of this) callback.call(self, value, name, this);
    }
    get size() { return this.#pairs.length; }
    keys() { return this.#pairs.map(pair => pair[0])[Symbol.iterator](); }
    values() { return this.#pairs.map(pair => pair[1])[Symbol.iterator](); }
    entries() { return this.#pairs.map(pair => [...pair])[Symbol.iterator](); }
    [Symbol.iterator]() { return this.entries(); }

    toString() {
        return this.#pairs.map(pair => pair.map(encodeParameter).join("=")).join("&");
    }
}
