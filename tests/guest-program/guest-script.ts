/*
 * Gives the scripts of a guest page one blocking and one asynchronous way to ask the host, and
 * sends all news that arrives straight back to it.
 */
import { getGuestPageConnection } from '../../app/shell/page/guest-transport';

const endpoint = getGuestPageConnection();
Object.assign(globalThis, {
  authorize: (token: unknown) => endpoint.requestSynchronously('test:authorize', token),
  ask: (text: string) => endpoint.request('test:ask', text),
});
endpoint.subscribe('test:news', (text) => endpoint.messageToHost('test:heard', text));
