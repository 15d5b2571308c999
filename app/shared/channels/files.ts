/*
 * Declares the typed request channels for reading, previewing, saving and opening files, and the
 * channels for watching one. Except for readFile and writeFile, whose answers have no failure
 * form, the file requests answer with an IpcResult, so callers test `success` before using the
 * data. A watch begins with subscribe, whose subscriptionId marks the later events and is passed
 * to unsubscribe.
 */
import type { IpcResult } from '../ipc-result';
import { createEventChannel, createRequestChannel } from './channel';

/** The path of the saved file, or `canceled` if the user closed the dialog. */
export type SaveAnswer = IpcResult<{ canceled: true } | { canceled: false; path: string }>;

/**
 * The number after each channel name equals the length of its argument tuple, optional arguments
 * included: saveProjectFileAs has 2 although suggestedName may be left out.
 */
export const fileChannels = {
  readFile: createRequestChannel<[path: string], string>('read-file', 1),
  writeFile: createRequestChannel<[path: string, content: string], void>('write-file', 2),
  readProjectFileBytes: createRequestChannel<
    [path: string],
    IpcResult<{ data: Uint8Array; size: number; modifiedAt: number }>
  >('file-preview:read-project-bytes', 1),
  statProjectFile: createRequestChannel<
    [path: string],
    IpcResult<{ size: number; modifiedAt: number }>
  >('file-preview:stat-project-file', 1),
  saveProjectFileAs: createRequestChannel<[path: string, suggestedName?: string], SaveAnswer>(
    'file-preview:save-project-as',
    2,
  ),
  openProjectFileDefault: createRequestChannel<[path: string], IpcResult>(
    'file-preview:open-project-default',
    1,
  ),
  saveBytesAs: createRequestChannel<[data: Uint8Array, suggestedName: string], SaveAnswer>(
    'file-preview:save-bytes-as',
    2,
  ),
  openBytesDefault: createRequestChannel<[data: Uint8Array, suggestedName: string], IpcResult>(
    'file-preview:open-bytes-default',
    2,
  ),
  openTerminalAtPath: createRequestChannel<[path: string], IpcResult>('project:open-terminal', 1),
  openFinderAtPath: createRequestChannel<[path: string], IpcResult>('project:open-finder', 1),
};

/** A change of a watched file. After "stopped", no more events follow. */
export type FileWatchEvent = { subscriptionId: string } & (
  | { kind: 'change' }
  | { kind: 'stopped'; error: string }
);

/**
 * All subscriptions report through `changed`, so a listener has to compare subscriptionId with its
 * own. A "change" event carries no content.
 */
export const fileWatchChannels = {
  subscribe: createRequestChannel<[path: string], IpcResult<{ subscriptionId: string }>>(
    'file-watch:subscribe',
    1,
  ),
  unsubscribe: createRequestChannel<[subscriptionId: string], unknown>('file-watch:unsubscribe', 1),
  changed: createEventChannel<FileWatchEvent>('file-watch:event'),
};
