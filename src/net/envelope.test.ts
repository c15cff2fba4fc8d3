/*
 * Runs `dataOf` over a table of replies, each taken once as the answer to a read and once as the
 * answer to a change. A returned value is compared as it is, a thrown ServiceError as a tuple of
 * its message, status and code. Rows without a fourth entry expect the same outcome both times.
 */
import { expect, test } from 'vitest';
import { dataOf } from './envelope';
import type { ServiceError } from './service-error';

/**
 * The code is missing when the reply wasn't recognised as the service's own, and '' when the
 * service refused without giving one.
 */
type Outcome = object | [message: string, status: number, code?: string];

// What the same words mean in reply to a read and to a change. An outcome in brackets is an error.
test.each<[status: number, body: string, read: Outcome, change?: Outcome]>([
  [200, '{"ok":true,"data":{"a":null}}', { a: null }],
  [200, '{"data":{"a":1}}', { a: 1 }],
  [200, '{"ok":null,"data":[1],"error":null}', [1]],
  [200, '[1]', [1]],
  [200, '{"ok":true,"access":"x"}', { access: 'x' }],
  [200, '{"user":{}}', { user: {} }],
  [200, '{"ok":true,"data":{}}', {}],
  [204, '', ['HTTP 204', 0], {}],
  [200, ' ', ['HTTP 200', 0], {}],
  [200, 'null', ['HTTP 200', 0], {}],
  [200, '{"ok":true}', ['HTTP 200', 0], {}],
  [201, '{"ok":true,"data":null,"message":"done"}', ['HTTP 201', 0], {}],
  [200, '{"ok":true,"da', ['HTTP 200', 0]],
  [200, '<!doctype html>', ['HTTP 200', 0]],
  [502, '<html>', ['HTTP 502', 502]],
  [503, '', ['HTTP 503', 503]],
  [404, '{"detail":"Not Found"}', ['HTTP 404', 404]],
  [404, '{"ok":false,"error":{"code":"NOT_FOUND","message":null}}', ['', 404, 'NOT_FOUND']],
  [200, '{"ok":false,"error":{"code":"FULL","message":"满了"},"data":{}}', ['满了', 200, 'FULL']],
  [200, '{"ok":false}', ['', 200, '']],
  [200, '{"error":{"message":"不行"}}', ['不行', 200, '']],
  [200, '{"message":"不行","code":"X","user":null}', ['不行', 200, '']],
  [200, '{"message":"好","user":{}}', { message: '好', user: {} }],
  [201, '{"message":"好"}', { message: '好' }],
  [400, '{"message":"不行"}', ['不行', 400, '']],
  [400, '{"ok":false,"error":"不行"}', ['不行', 400, '']],
  [400, '{"message":"验证码错误","error":{"code":"X","message":"Bad Request"}}', ['验证码错误', 400, 'X']],
  [500, '{"ok":true,"data":{"a":1}}', ['HTTP 500', 500]],
])('%i %s', (status, body, read, change = read) => {
  const outcomeOf = (isChange: boolean): Outcome => {
    try {
      return dataOf(status, body, isChange);
    } catch (error) {
      // This `status` is the error's and hides the row's: a 200 with the body 'null' gives 0 for a
      // read.
      const { message, status, code } = error as ServiceError;
      // An undefined third element would make the array longer, and `toEqual` would not match it
      // with a pair.
      return code === undefined ? [message, status] : [message, status, code];
    }
  };
  expect([outcomeOf(false), outcomeOf(true)]).toEqual([read, change]);
});
