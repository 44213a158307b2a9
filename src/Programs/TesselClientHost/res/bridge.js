// Runs in the main page before its own scripts. It hands every fetch and XMLHttpRequest whose URL contains
// "tesselapi" or "engineapi" to the program, and reports uncaught exceptions. The other end is Qt/PageBridge.h.

const responseHeaders = {
    "Content-Type": "application/json",
    "Access-Control-Allow-Origin": "*",
    "Cache-Control": "no-cache, no-store, must-revalidate",
};

// An answer may arrive after a reload, so the ids differ from those of every earlier document.
const idPrefix = Math.random().toString(36) + "-";
let requestCount = 0;
const waiting = new Map();

const connected = new Promise(resolve => {
    new QWebChannel(qt.webChannelTransport, channel => {
        const host = channel.objects.host;
        host.answer.connect((id, status, text) => {
            waiting.get(id)?.({ status, text });
            waiting.delete(id);
        });
        resolve({ host });
    });
});

const isForProgram = url => /tesselapi|engineapi/.test(url);

async function ask(url, body) {
    const { host } = await connected;
    const id = idPrefix + ++requestCount;
    const { status, text } = await new Promise(resolve => {
        waiting.set(id, resolve);
        host.request(id, new URL(url, document.baseURI).href, body);
    });
    if (status !== 200) throw new TypeError("Failed to fetch " + url);
    return text;
}

const textOf = body => typeof body === "string" ? body : new Response(body).text();

const browserFetch = window.fetch;
window.fetch = async function (resource, options) {
    const isRequest = resource instanceof Request;
    const url = isRequest ? resource.url : String(resource);
    if (!isForProgram(url)) return browserFetch(resource, options);
    const body = await (isRequest ? new Request(resource, options).text() : textOf(options?.body ?? ""));
    return new Response(await ask(url, body), { headers: responseHeaders });
};

window.XMLHttpRequest = class extends XMLHttpRequest {
    #url = null;
    #run = 0; // counts "open" and "abort", so that the answer to an earlier run is dropped

    open(method, url, ...rest) {
        for (const name of Object.keys(this.#result(0, ""))) delete this[name];
        ++this.#run;
        this.#url = isForProgram(url) ? String(url) : null;
        if (this.#url && rest[0] === false) throw new DOMException("Only asynchronous.", "InvalidAccessError");
        super.open(method, url, ...rest);
    }

    abort() {
        ++this.#run;
        super.abort();
    }

    send(body) {
        if (!this.#url) return super.send(body);
        const url = this.#url;
        const run = this.#run;
        Promise.resolve(textOf(body ?? "")).then(text => ask(url, text))
            .then(text => this.#finish(run, 200, text), () => this.#finish(run, 0, ""));
    }

    #result(status, text) {
        const headers = new Headers(status ? responseHeaders : {});
        let response = text;
        if (this.responseType === "json") {
            try { response = JSON.parse(text); } catch { response = null; }
        }
        return {
            readyState: XMLHttpRequest.DONE, status, responseText: text, response,
            getResponseHeader: name => headers.get(name),
            getAllResponseHeaders: () => [...headers].map(([name, value]) => `${name}: ${value}\r\n`).join(""),
        };
    }

    #finish(run, status, text) {
        if (run !== this.#run) return;
        for (const [name, value] of Object.entries(this.#result(status, text)))
            Object.defineProperty(this, name, { value, configurable: true });
        for (const type of ["readystatechange", status ? "load" : "error", "loadend"])
            this.dispatchEvent(new ProgressEvent(type));
    }
};

addEventListener("error", async event => {
    const { host } = await connected;
    host.reportError(event.message, event.filename, event.lineno, event.colno, String(event.error?.stack ?? ""));
});
