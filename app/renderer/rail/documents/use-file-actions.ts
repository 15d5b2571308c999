/*
 * Connects the save, open and copy commands of a viewer to an `OpenedFile`. Already loaded bytes
 * are passed along so that a remote file needn't be read again.
 */
import { type Ref, useImperativeHandle, useState } from 'react';
import type { IpcResult } from '../../../shared/ipc-result';
import { decodeText } from '../../services/decode-text';
import type { CodeFilePanelHandle } from '../../transcript/files/code-file-panel';
import type { OpenedFile } from './opened-file';

const SAVE_FAILED = 'Could not save the file';
const OPEN_FAILED = 'Could not open the file';

/** Returns functions that save a file or open it in another program, and the error of the last attempt. */
export function useFileActions(
  file: OpenedFile,
  bytes: Uint8Array<ArrayBuffer> | null,
  ref: Ref<CodeFilePanelHandle> | undefined,
) {
  const [actionError, setActionError] = useState<string | null>(null);
  // A result without success and a rejected promise both end up in `actionError`, so `run` itself
  // doesn't reject. A new attempt clears the previous error first.
  const run = async (work: Promise<IpcResult>, fallback: string) => {
    setActionError(null);
    try {
      const answer = await work;
      if (!answer.success) setActionError(answer.error || fallback);
    } catch (error) {
      setActionError((error as Error).message || fallback);
    }
  };
  const download = () => run(file.save(bytes), SAVE_FAILED);
  // Without a dependency list the handle is rebuilt on every render, so `copy` and `download` use
  // the current bytes. Errors of `copy` go to its caller, not to `actionError`.
  useImperativeHandle(ref, () => ({
    async copy() {
      if (!bytes) throw new Error('The file is still loading.');
      await navigator.clipboard.writeText(decodeText(bytes));
    },
    download,
  }));
  return {
    actionError,
    download,
    openElsewhere: () => void run(file.openElsewhere(bytes), OPEN_FAILED),
  };
}
