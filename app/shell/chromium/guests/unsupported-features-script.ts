import { PRINTING_REQUESTED, RECORDING_REQUESTED } from '../../guest-messages';

/**
 * A script that runs together with the page's own scripts. It reports when the page tries to print, or to use the
 * camera or the microphone, because the browser refuses these requests without telling the shell.
 */
export const UNSUPPORTED_FEATURES_SCRIPT = `(() => {
  // Removes functions that always fail in guest pages. Without them, pages use file inputs and downloads instead.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    delete globalThis[name];
  }
  const { print } = globalThis;
  globalThis.print = () => {
    dispatchEvent(new Event('${PRINTING_REQUESTED}'));
    print();
  };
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
