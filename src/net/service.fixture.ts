// Stands in for the server. `bounded-fetch.ts` keeps `window.fetch` when it is loaded, so tests import this file before
// any other module of `net/`.

interface Call {
  url: string;
  method: string;
  headers: Headers;
  body: unknown;
}

type Answer = (call: Call) => Response | Promise<Response>;

export const service = {
  calls: [] as Call[],
  answer: (() => Response.json({ ok: true })) as Answer,
  to: (path: string) => service.calls.filter(({ url }) => url.endsWith(path)),
  reset(answer: Answer = () => Response.json({ ok: true })) {
    localStorage.clear();
    service.calls = [];
    service.answer = answer;
  },
};

window.fetch = async (input, init) => {
  const call: Call = {
    url: input instanceof Request ? input.url : String(input),
    method: init?.method ?? 'GET',
    headers: new Headers(init?.headers),
    body: typeof init?.body === 'string' ? JSON.parse(init.body) : init?.body,
  };
  service.calls.push(call);
  const answered = Promise.resolve(service.answer(call));
  const aborted = new Promise<never>((_, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal!.reason)));
  return Promise.race([answered, aborted]);
};
