import type { DroppedFiles } from '../dropped-files';
import type { DragMessage, MessageFromGuestElement } from '../guest-messages';

/** A function of Chromium's console. The main process receives the value in a `Runtime.inspectRequested` event. */
declare function inspect(value: unknown): void;

// Keeps a reference to `inspect`, which sends objects to the main process. Chromium deletes this global function after
// the script has run.
const tellMainProcess = inspect;

const findPaths = (files: File[]): Promise<string[]> =>
  new Promise((settle) => tellMainProcess({ files, settle } satisfies DroppedFiles));

/**
 * Forwards files that the user drags over `guestPageView`, or drops there, to the guest page that is shown on it.
 */
export function forwardFileDropsToGuestPage(
  guestPageView: HTMLElement,
  sendToGuestPage: (message: MessageFromGuestElement) => void,
): void {
  const forward = (
    name: 'dragenter' | 'dragover' | 'dragleave' | 'drop',
    type: DragMessage['type'],
  ) =>
    guestPageView.addEventListener(name, async (event) => {
      const { dataTransfer, clientX, clientY } = event;
      if (!dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      const { left, top } = guestPageView.getBoundingClientRect();
      const files = name === 'drop' ? await findPaths([...dataTransfer.files]) : [];
      sendToGuestPage({ kind: 'drag', drag: { type, x: clientX - left, y: clientY - top, files } });
    });
  forward('dragenter', 'dragEnter');
  forward('dragover', 'dragOver');
  forward('dragleave', 'dragCancel');
  forward('drop', 'drop');
}
