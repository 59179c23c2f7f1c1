function defineTimers() {
    const timers = new Map();
    let last = 0;
    global.setTimeout = (callback, delay, ...values) => {
        if (typeof callback !== "function") throw new TypeError("setTimeout expects a function");
        const id = ++last;
        native.timer(id, Number(delay));
        timers.set(id, () => callback(...values));
        return id;
    };
    global.clearTimeout = id => {
        if (timers.delete(Number(id))) native.cancel(Number(id));
    };
    global.__fire = id => {
        const callback = timers.get(id);
        timers.delete(id);
        if (callback) callback();
    };
}

function defineConsole() {
    const write = level => (...values) => {
        native.log(level, values.map(value => {
            const isPlain = value !== null && typeof value === "object" && !(value instanceof Error);
            const json = isPlain ? jsonOf(value) : undefined;
            return json === undefined ? textOf(value) : json;
        }).join(" "));
    };
    global.console = {log: write("info"), info: write("info"), debug: write("debug"),
                      warn: write("warn"), error: write("error")};
}

function defineStore(name) {
    const keyOf = key => key === undefined || key === null ? name : String(key);
    global.$persistentStore = {
        read: key => {
            const value = native.read(keyOf(key));
            return value === undefined ? null : value;
        },
        write: (value, key) => native.write(
            keyOf(key), value === undefined || value === null ? undefined : String(value)),
    };
}

function defineNotifications() {
    global.$notification = {
        post: (title, subtitle, body, options) => {
            let url = options;
            if (options !== null && typeof options === "object")
                url = options.url ?? options["open-url"] ?? options.openUrl;
            native.notify(textOf(title), textOf(subtitle), textOf(body),
                          typeof url === "string" ? url : "");
        },
    };
}

function defineHttpClient() {
    const waiting = new Map();
    let last = 0;

    const describe = (method, options) => {
        const request = {method, url: "", headers: [], redirect: true, binary: false,
                         insecure: false};
        if (options === null || typeof options !== "object") {
            request.url = textOf(options);
            return [request, undefined];
        }
        request.url = textOf(options.url);
        const headers = new Map();  // each once, with its last values
        for (const [name, values] of exportHeaders(options.headers) || []) {
            const sound = values.filter(value => !/[\0-\x08\x0a-\x1f\x7f]/.test(value));
            if (sound.length > 0) headers.set(name, sound);
        }
        let body = options.body ?? undefined;
        if (body !== undefined && bytesOf(body) !== undefined) {
            body = bytesOf(body);
        } else if (typeof body === "object") {
            body = jsonOf(body) ?? "";
            if (!headers.has("Content-Type")) headers.set("Content-Type", ["application/json"]);
        } else if (body !== undefined) {
            body = String(body);
        }
        request.headers = [...headers];
        if (options.timeout !== undefined && options.timeout !== null) {
            const limit = Number(options.timeout);
            request.timeout = limit >= 300 ? limit : limit * 1000;  // small ones are seconds
        }
        if (options["auto-redirect"] !== undefined)
            request.redirect = Boolean(options["auto-redirect"]);
        request.binary = Boolean(options["binary-mode"]);
        request.insecure = Boolean(options.insecure);
        return [request, body];
    };

    global.$httpClient = {};
    for (const method of ["get", "post", "put", "delete", "head", "options", "patch"]) {
        global.$httpClient[method] = (options, callback) => {
            const [request, body] = describe(method.toUpperCase(), options);
            const id = ++last;
            native.http(id, jsonOf(request), body);
            waiting.set(id, typeof callback === "function" ? callback : () => {});
        };
    }
    global.__httpDone = (id, text, body) => {
        const callback = waiting.get(id);
        waiting.delete(id);
        if (!callback) return;
        const answer = JSON.parse(text);
        if ("error" in answer) {
            callback(answer.error);
            return;
        }
        const headers = {};
        for (const [name, values] of answer.headers) headers[name] = values;
        callback(null, {status: answer.status, statusCode: answer.status,
                        headers: headerObject(headers)}, body);
    };
}

function defineFacts(input) {
    global.$utils = {
        ungzip: data => {
            const bytes = bytesOf(data);
            return bytes === undefined ? null : native.ungzip(bytes) ?? null;
        },
    };
    global.$environment = {system: input.system, "surge-version": "5.10.0", "surge-build": "3000",
                           language: "en", "device-model": ""};
    global.$script = {name: input.name, type: input.kind, startTime: input.started,
                      sessionID: input.session, binaryBodyMode: input.binary};
    if (input.cronexp) global.$cronexp = input.cronexp;
    if (input.event) global.$event = {name: input.event};
    if (input.trigger) global.$trigger = input.trigger;
    if (input.argument !== undefined && input.argument !== null) global.$argument = input.argument;
    if (input.domain !== undefined) global.$domain = input.domain;
}

// Its body as the other interface shows it, too: made only when it is read.
function bytesAccessor(message, text) {
    const settle = value => Object.defineProperty(
        message, "bodyBytes", {value, writable: true, enumerable: true, configurable: true});
    const get = () => {
        const {buffer} = native.utf8Encode(text);
        settle(buffer);
        return buffer;
    };
    Object.defineProperty(message, "bodyBytes",
                          {get, set: settle, enumerable: true, configurable: true});
    return get;
}

function defineExchange(input, messageBody) {
    const isResponse = input.kind === "http-response";
    const {request, response} = input;
    const show = input.full ? headerList : headerObject;
    let untouched;  // what stands for a body's bytes until the script reads or writes them

    const showBody = message => {
        if (messageBody === undefined) return;
        message.body = messageBody;
        if (!input.body_bytes) return;
        if (typeof messageBody === "string")
            untouched = bytesAccessor(message, messageBody);
        else
            message.bodyBytes = messageBody.buffer;
    };
    if (request) {
        global.$request = {url: request.url, method: request.method,
                           headers: show(request.headers), id: request.id};
        if (request.scheme !== undefined) {
            global.$request.scheme = request.scheme;
            global.$request.path = request.path;
        }
        if (!isResponse) showBody(global.$request);
    }
    if (isResponse && response) {
        global.$response = {status: response.status, statusCode: response.status,
                            headers: show(response.headers)};
        if (response.trailers) global.$response.trailers = show(response.trailers);
        showBody(global.$response);
    }
    if (input.rule !== undefined) global.$request = input.rule;

    const statusOf = value => {
        if (value === undefined || value === null) return 0;
        if (typeof value === "string")
            return Number((/(?<!\d)[1-9]\d\d(?!\d)/.exec(value) || [0])[0]);
        const status = Math.trunc(Number(value));
        return Number.isSafeInteger(status) ? status : 0;
    };
    const bodyOf = message => {
        let body = message.body ?? message.bodyBytes;
        if (input.body_bytes && message.body === messageBody) {
            const bytes = Object.getOwnPropertyDescriptor(message, "bodyBytes");
            if (bytes && (untouched === undefined || bytes.get !== untouched))
                body = message.bodyBytes ?? body;
        }
        if (body === undefined || body === null) return undefined;
        const bytes = bytesOf(body);
        if (bytes !== undefined) return bytes;
        return typeof body === "object" ? jsonOf(body) ?? textOf(body) : String(body);
    };
    const describeResponse = value => [{
        status: statusOf(value.status),
        header: exportHeaders(value.headers, response ? response.headers : {}),
        trailers: exportHeaders(value.trailers, response && response.trailers || {}),
        abort: Boolean(value.abort),
    }, bodyOf(value)];
    const describeRequest = value => {
        let url = textOf(value.url);
        if (url === "" && textOf(value.path) !== "") {
            try {
                url = new URL(textOf(value.path), request.url).href;
            } catch (error) {
                url = "";
            }
        }
        const result = {url, header: exportHeaders(value.headers, request.headers)};
        const isAnswer = part => part !== null && typeof part === "object";
        const answer = isAnswer(value.response) ? value.response
            : statusOf(value.status) !== 0 ? value : undefined;
        if (answer === undefined) {
            result.abort = Boolean(value.abort);
            return [result, bodyOf(value)];
        }
        result.response = {status: statusOf(answer.status), header: exportHeaders(answer.headers)};
        return [result, bodyOf(answer)];
    };
    const describe = value => {
        if (!request) {
            const json = jsonOf(value);
            return [json === undefined ? {} : {value: json}, undefined];
        }
        if (typeof value === "string") return [{}, value];
        if (value === null || typeof value !== "object") return [{}, undefined];
        return isResponse ? describeResponse(value) : describeRequest(value);
    };
    let isDone = false;
    global.$done = value => {
        if (isDone) return;
        isDone = true;
        const [result, body] = describe(value);
        native.done(jsonOf(result) ?? "", body);
    };
}

// Called once, before the script.
global.__begin = (text, body) => {
    delete global.__begin;
    const input = JSON.parse(text);
    Object.assign(global, {URL, URLSearchParams, btoa, atob, TextEncoder, TextDecoder});
    defineTimers();
    defineConsole();
    defineStore(input.name);
    defineNotifications();
    defineHttpClient();
    defineFacts(input);
    defineExchange(input, body);
    if (input.body_bytes) defineOtherInterface();
    /^/.exec("");  // else RegExp would tell scripts of matches in here
};
