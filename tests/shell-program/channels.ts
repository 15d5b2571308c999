import {
  createEventChannel,
  createMessageChannel,
  createRequestChannel,
} from '../../app/shared/channels/channel';

/** The channels between the page and the main process of the test program. */
export const add = createRequestChannel<[left: number, right: number], number>('test:add', 2);
export const fail = createRequestChannel<[], void>('test:fail', 0);
/** Returns an object whose `content` has the bytes in reverse order. */
export const reverse = createRequestChannel<[content: Uint8Array], { content: Uint8Array }>(
  'test:reverse',
  1,
);
/** Requests events. Each one contains its number, and those with an even number also contain many bytes. */
export const emitEvents = createRequestChannel<[count: number], void>('test:emit', 1);
export const numbered = createEventChannel<{ number: number; content: Uint8Array }>(
  'test:numbered',
);
export const note = createMessageChannel<[text: string]>('test:note');
