import { type Ref, useImperativeHandle, useState } from 'react';
import type { IpcResult } from '../../../shared/ipc-result';
import { decodeText } from '../../services/decode-text';
import type { CodeFilePanelHandle } from '../../transcript/files/code-file-panel';
import type { OpenedFile } from './opened-file';

const NOT_SAVED = 'Could not save the file';
const NOT_OPENED = 'Could not open the file';

/** Takes a file out of the panel, and says why that failed. */
export function useFileActions(
  file: OpenedFile,
  bytes: Uint8Array<ArrayBuffer> | null,
  ref: Ref<CodeFilePanelHandle> | undefined,
) {
  const [actionError, setActionError] = useState<string | null>(null);
  const act = async (work: Promise<IpcResult>, fallback: string) => {
    setActionError(null);
    try {
      const answer = await work;
      if (!answer.success) setActionError(answer.error || fallback);
    } catch (error) {
      setActionError((error as Error).message || fallback);
    }
  };
  const download = () => act(file.save(bytes), NOT_SAVED);
  useImperativeHandle(ref, () => ({
    async copy() {
      if (!bytes) throw new Error('The file is not there yet.');
      await navigator.clipboard.writeText(decodeText(bytes));
    },
    download,
  }));
  return {
    actionError,
    download,
    openElsewhere: () => void act(file.openElsewhere(bytes), NOT_OPENED),
  };
}
