/**
 * Reports whether the document is in full-screen mode or has locked the mouse pointer, whenever that changes.
 * Returns a function that leaves full-screen mode and unlocks the pointer.
 */
export function watchFullScreenOrPointerLock(
  onChange: (isEitherActive: boolean) => void,
): () => void {
  const report = () =>
    onChange(document.fullscreenElement !== null || document.pointerLockElement !== null);
  document.addEventListener('fullscreenchange', report);
  document.addEventListener('pointerlockchange', report);
  return () => {
    document.exitPointerLock();
    if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
  };
}
