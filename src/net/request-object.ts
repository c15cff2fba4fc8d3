import { isKestroApi, withApiBase } from './api-base';
import { isAuthEndpoint } from './request';
import { ensureFreshToken } from './session/renewal';
import { APP_KEY } from './settings';
import { loadTokens } from './session/tokens';

// The platform's request object, for what needs upload progress: it gets the API base, the key and the token too.

interface Opened {
  url: string;
  /** Values already set, by lower-cased name. */
  headers: Map<string, string>;
  /** While the token check runs, the platform doesn't know yet that the request was sent. */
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

  // The service refuses a key that arrives doubled ("k, k"), which is what setting the same header twice sends.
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
    void ensureFreshToken()
      .then(() => loadTokens().access, () => null)
      .then((access) => {
        // Aborted or opened anew meanwhile.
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
