/** Tells when the document begins to hold the screen or the pointer, and when not any more; the answer ends both. */
export function watchHold(onChange: (isHolding: boolean) => void): () => void {
  const tell = () =>
    onChange(document.fullscreenElement !== null || document.pointerLockElement !== null);
  document.addEventListener('fullscreenchange', tell);
  document.addEventListener('pointerlockchange', tell);
  return () => {
    document.exitPointerLock();
    if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
  };
}
