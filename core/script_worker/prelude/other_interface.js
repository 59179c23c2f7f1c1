// Scripts that were written for another set of functions find that one, over the usual one.
function defineOtherInterface() {
    const {$httpClient, $persistentStore, $notification} = global;

    const fetch = request => new Promise((resolve, reject) => {
        const options = typeof request === "string" ? {url: request} : {...request};
        const opts = options.opts || {};
        if (opts.redirection === false) options["auto-redirect"] = false;
        if (opts["skip-cert-verify"]) options.insecure = true;
        if (options.body === undefined && options.bodyBytes !== undefined)
            options.body = new Uint8Array(options.bodyBytes);
        options["binary-mode"] = true;
        const method = options.method === undefined ? "GET" : options.method;
        const send = $httpClient[String(method).toLowerCase()];
        if (send === undefined) {
            reject({error: "unsupported method " + method});
            return;
        }
        send(options, (error, response, body) => {
            if (error) {
                reject({error: String(error)});
                return;
            }
            resolve({statusCode: response.status, headers: response.headers,
                     body: new TextDecoder("utf-8", {ignoreBOM: true}).decode(body),
                     bodyBytes: body.buffer});
        });
    });
    global.$task = {fetch};
    global.$prefs = {
        valueForKey: key => $persistentStore.read(key) ?? undefined,
        setValueForKey: (value, key) => $persistentStore.write(value, key),
        removeValueForKey: key => $persistentStore.write(null, key),
        removeAllValues: () => false,
    };
    global.$notify = (title, subtitle, message, options) =>
        $notification.post(title, subtitle, message, options);
}
