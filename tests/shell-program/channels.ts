import { event, message, request } from '../../app/shared/channels/channel';

/** What the test program's page and its main process say to each other. */
export const add = request<[left: number, right: number], number>('test:add', 2);
export const fail = request<[], void>('test:fail', 0);
/** Answers the bytes turned round, in a record. */
export const reverse = request<[content: Uint8Array], { content: Uint8Array }>('test:reverse', 1);
/** Asks for events that carry their number and, where it is even, many bytes. */
export const emitEvents = request<[count: number], void>('test:emit', 1);
export const numbered = event<{ number: number; content: Uint8Array }>('test:numbered');
export const note = message<[text: string]>('test:note');
