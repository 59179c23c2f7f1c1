const textOf = value => value === undefined || value === null ? "" : String(value);

const wellFormed = text =>
    text.replace(/[\ud800-\udbff](?![\udc00-\udfff])|(?<![\ud800-\udbff])[\udc00-\udfff]/g, "\ufffd");

// Nothing for values that JSON can't say. Half a surrogate pair is written as an escape, which the
// host would refuse.
function jsonOf(value) {
    try {
        const text = JSON.stringify(value);
        return text && text.replace(/\\\\|\\ud[89a-f][0-9a-f]{2}/g,
                                    found => found === "\\\\" ? found : "\ufffd");
    } catch (error) {
        return undefined;
    }
}

// The bytes of a buffer, or of a view of one; nothing for other values.
function bytesOf(value) {
    if (ArrayBuffer.isView(value))
        return new Uint8Array(value.buffer, value.byteOffset, value.byteLength).slice();
    if (value instanceof ArrayBuffer) return new Uint8Array(value).slice();
    return undefined;
}

const kBase64 = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

function btoa(value) {
    const text = textOf(value);
    if (/[^\0-\xff]/.test(text))
        throw new RangeError("btoa: the string has characters outside Latin1");
    const pieces = [];
    for (let at = 0; at < text.length; at += 3) {
        const bits = text.charCodeAt(at) << 16 | text.charCodeAt(at + 1) << 8 | text.charCodeAt(at + 2);
        pieces.push(kBase64[bits >> 18], kBase64[bits >> 12 & 63],
                    at + 1 < text.length ? kBase64[bits >> 6 & 63] : "=",
                    at + 2 < text.length ? kBase64[bits & 63] : "=");
    }
    return pieces.join("");
}

function atob(value) {
    const text = textOf(value).replace(/[ \t\n\f\r]/g, "").replace(/=+$/, "");
    const digits = text.replace(/[\s=]/g, "");
    if (text.length % 4 === 1 || /[^A-Za-z0-9+\/]/.test(digits))
        throw new RangeError("atob: the string is not valid base64");
    const pieces = [];
    let bits = 0, count = 0;
    for (const digit of digits) {
        bits = (bits << 6 | kBase64.indexOf(digit)) & 0xffff;
        count += 6;
        if (count < 8) continue;
        count -= 8;
        pieces.push(String.fromCharCode(bits >> count & 0xff));
    }
    return pieces.join("");
}

class TextEncoder {
    get encoding() { return "utf-8"; }
    encode(value) { return native.utf8Encode(textOf(value)); }
}

class TextDecoder {
    constructor(label, options) {
        const wanted = label === undefined ? "utf-8" : String(label).trim().toLowerCase();
        if (!["utf-8", "utf8", "unicode-1-1-utf-8"].includes(wanted))
            throw new RangeError("TextDecoder supports utf-8 only, not " + label);
        this.encoding = "utf-8";
        this.fatal = Boolean(options && options.fatal);
        this.ignoreBOM = Boolean(options && options.ignoreBOM);
    }

    decode(data) {
        if (data === undefined) return "";
        let bytes = bytesOf(data);
        if (bytes === undefined)
            throw new TypeError("TextDecoder.decode expects an ArrayBuffer or a view of one");
        if (!this.ignoreBOM && bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf)
            bytes = bytes.subarray(3);
        const text = native.utf8Decode(bytes, this.fatal);
        if (text === undefined) throw new TypeError("The encoded data was not valid utf-8");
        return text;
    }
}
