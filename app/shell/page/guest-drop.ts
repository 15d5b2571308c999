import type { DroppedFiles } from '../dropped-files';
import type { DragFrame, ElementFrame } from '../guest-frames';

/** Of the debugging console: hands a value to the main process and to nobody else. */
declare function inspect(value: unknown): void;

// The console lends it only to scripts that begin.
const tellMainProcess = inspect;

const findPaths = (files: File[]): Promise<string[]> =>
  new Promise((settle) => tellMainProcess({ files, settle } satisfies DroppedFiles));

/** Brings the files that are dragged over `surface` to the guest that it shows. */
export function forwardDrops(surface: HTMLElement, send: (frame: ElementFrame) => void): void {
  const forward = (
    name: 'dragenter' | 'dragover' | 'dragleave' | 'drop',
    type: DragFrame['type'],
  ) =>
    surface.addEventListener(name, async (event) => {
      const { dataTransfer, clientX, clientY } = event;
      if (!dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      const { left, top } = surface.getBoundingClientRect();
      const files = name === 'drop' ? await findPaths([...dataTransfer.files]) : [];
      send({ kind: 'drag', drag: { type, x: clientX - left, y: clientY - top, files } });
    });
  forward('dragenter', 'dragEnter');
  forward('dragover', 'dragOver');
  forward('dragleave', 'dragCancel');
  forward('drop', 'drop');
}
