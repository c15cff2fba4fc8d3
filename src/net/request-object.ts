import { isKestroApi, withApiBase } from './api-base';
import { endChange, isAuthEndpoint } from './request';
import { ensureFreshToken } from './session/renewal';
import { APP_KEY } from './settings';
import { loadTokens } from './session/tokens';

// Patches XMLHttpRequest, which uploads need for their progress, with the API origin, the app key and the token.

interface Opened {
  url: string;
  /** Headers that are set, by lower-case name. */
  headers: Map<string, string>;
  /** True between `send` and the end of the token check; the real `send` follows then. */
  waiting: boolean;
}

export function patchRequestObject(): void {
  const opened = new WeakMap<XMLHttpRequest, Opened>();
  const target = XMLHttpRequest.prototype;
  const { open, setRequestHeader, send, abort } = target;

  target.open = function (this: XMLHttpRequest, method: string, url: string | URL, ...rest: unknown[]) {
    const address = withApiBase(String(url));
    opened.set(this, { url: address, headers: new Map(), waiting: false });
    return (open as (...args: unknown[]) => void).call(this, method, address, ...rest);
  } as typeof target.open;

  // Setting a header twice would send "key, key", which the service refuses.
  target.setRequestHeader = function (name, value) {
    const headers = opened.get(this)?.headers;
    if (headers?.get(name.toLowerCase()) === value) return;
    headers?.set(name.toLowerCase(), value);
    setRequestHeader.call(this, name, value);
  };

  target.send = function (body) {
    const request = opened.get(this);
    if (!request || !isKestroApi(request.url) || isAuthEndpoint(request.url)) return send.call(this, body);
    request.waiting = true;
    // Before `load`, whose listeners may read the list.
    this.addEventListener('readystatechange', () => this.readyState === XMLHttpRequest.DONE && endChange());
    void ensureFreshToken()
      .then(() => loadTokens().access, () => null)
      .then((access) => {
        // The request was aborted or reopened during the token check.
        if (!request.waiting || opened.get(this) !== request) return;
        request.waiting = false;
        this.setRequestHeader('X-App-Key', APP_KEY);
        if (access) this.setRequestHeader('Authorization', `Bearer ${access}`);
        send.call(this, body);
      });
  };

  target.abort = function () {
    const request = opened.get(this);
    const wasWaiting = request?.waiting;
    if (request) request.waiting = false;
    abort.call(this);
    if (!wasWaiting) return;
    for (const name of ['abort', 'loadend']) this.dispatchEvent(new ProgressEvent(name));
  };
}
