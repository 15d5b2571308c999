import { PRINTING_REQUESTED, RECORDING_REQUESTED } from '../../guest-messages';

/**
 * A script that runs together with the page's own ones. It reports when the page tries to print, or to use the camera
 * or the microphone, because the browser refuses that without telling the shell. It also removes the functions that
 * open file pickers, which the browser refuses, too.
 */
export const UNSUPPORTED_FEATURES_SCRIPT = `(() => {
  // These end in an error. Without them, pages go back to fields for files, and to downloads.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    delete globalThis[name];
  }
  const { print } = globalThis;
  globalThis.print = () => {
    dispatchEvent(new Event('${PRINTING_REQUESTED}'));
    print();
  };
  // The viewer of PDF files prints by other means, and would lose the file over it.
  if (location.protocol === 'chrome-extension:') {
    addEventListener('click', (event) => {
      if (!event.composedPath().some(({ id }) => id === 'print')) return;
      event.stopImmediatePropagation();
      dispatchEvent(new Event('${PRINTING_REQUESTED}'));
    }, true);
  }
  const { prototype } = globalThis.MediaDevices ?? {};
  if (!prototype) return;
  const { getUserMedia } = prototype;
  prototype.getUserMedia = function (...wishes) {
    dispatchEvent(new Event('${RECORDING_REQUESTED}'));
    return getUserMedia.apply(this, wishes);
  };
})();`;
