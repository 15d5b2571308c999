import { event, message, request } from '../../app/shared/channels/channel';

/** The channels between the page and the main process of the test program. */
export const add = request<[left: number, right: number], number>('test:add', 2);
export const fail = request<[], void>('test:fail', 0);
/** Returns the bytes in reverse order, in an object. */
export const reverse = request<[content: Uint8Array], { content: Uint8Array }>('test:reverse', 1);
/** Requests events. Each one contains its number, and those with an even number also contain many bytes. */
export const emitEvents = request<[count: number], void>('test:emit', 1);
export const numbered = event<{ number: number; content: Uint8Array }>('test:numbered');
export const note = message<[text: string]>('test:note');
