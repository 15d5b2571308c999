import { RECORDING_WANTED } from '../../guest-frames';

/** For the page's own world: the browser refuses camera and microphone without a word to anybody else. */
export const PAGE_RECORDING = `(() => {
  const { prototype } = globalThis.MediaDevices ?? {};
  if (!prototype) return;
  const { getUserMedia } = prototype;
  prototype.getUserMedia = function (...wishes) {
    dispatchEvent(new Event('${RECORDING_WANTED}'));
    return getUserMedia.apply(this, wishes);
  };
})();`;
