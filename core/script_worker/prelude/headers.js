const isToken = text => /^[A-Za-z0-9!#$%&'*+.^_|~`-]+$/.test(text);

const canonicalName = name => !isToken(name) ? name : name.split("-").map(
    part => part.charAt(0).toUpperCase() + part.slice(1).toLowerCase()).join("-");

// Names find what they name in whatever letters.
function headerObject(headers) {
    const object = {};
    for (const name of Object.keys(headers).sort()) object[name] = headers[name].join(", ");
    const find = (target, key) => {
        if (typeof key !== "string" || Object.hasOwn(target, key)) return key;
        const lower = key.toLowerCase();
        const found = Object.keys(target).find(name => name.toLowerCase() === lower);
        return found === undefined ? key : found;
    };
    return new Proxy(object, {
        get: (target, key) => target[find(target, key)],
        set: (target, key, value) => { target[find(target, key)] = value; return true; },
        has: (target, key) => find(target, key) in target,
        deleteProperty: (target, key) => delete target[find(target, key)],
    });
}

function headerList(headers) {
    return Object.keys(headers).sort().flatMap(
        name => headers[name].map(value => ({field: name, value})));
}

// What a script gives as headers, as pairs of a name and its values. `shown` is what it was given:
// values that it saw joined and left alone stay apart.
function exportHeaders(value, shown = {}) {
    if (value === null || typeof value !== "object") return undefined;
    if (Array.isArray(value)) {
        return value
            .filter(entry => entry !== null && typeof entry === "object" &&
                             entry.field !== undefined && entry.field !== null &&
                             entry.value !== undefined && entry.value !== null &&
                             isToken(String(entry.field)))
            .map(entry => [canonicalName(String(entry.field)), [String(entry.value)]]);
    }
    const pairs = [];
    for (const key of Object.keys(value)) {
        const given = value[key];
        if (given === undefined || given === null || !isToken(key)) continue;
        const name = canonicalName(key);
        let values = [];
        if (Array.isArray(given)) {
            given.forEach(item => values.push(textOf(item)));
        } else {
            const before = Object.hasOwn(shown, name) ? shown[name] : [];
            const text = String(given);
            values = before.length > 1 && before.join(", ") === text ? before : [text];
        }
        if (values.length > 0) pairs.push([name, values]);
    }
    return pairs;
}
