import { PRINTING_WANTED, RECORDING_WANTED } from '../../guest-frames';

/** For the page's own world: the browser refuses all this without a word to anybody else. */
export const PAGE_WISHES = `(() => {
  // These end in an error. Without them, pages go back to fields for files, and to downloads.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    delete globalThis[name];
  }
  const { print } = globalThis;
  globalThis.print = () => {
    dispatchEvent(new Event('${PRINTING_WANTED}'));
    print();
  };
  // The viewer of PDF files prints by other means, and would lose the file over it.
  if (location.protocol === 'chrome-extension:') {
    addEventListener('click', (event) => {
      if (!event.composedPath().some(({ id }) => id === 'print')) return;
      event.stopImmediatePropagation();
      dispatchEvent(new Event('${PRINTING_WANTED}'));
    }, true);
  }
  const { prototype } = globalThis.MediaDevices ?? {};
  if (!prototype) return;
  const { getUserMedia } = prototype;
  prototype.getUserMedia = function (...wishes) {
    dispatchEvent(new Event('${RECORDING_WANTED}'));
    return getUserMedia.apply(this, wishes);
  };
})();`;
