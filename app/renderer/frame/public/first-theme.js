// Runs before the first paint, so that a dark window does not open with a white flash. The page's
// theme root takes over as soon as it is there.
(() => {
  const isDark = (mode) =>
    mode === 'dark' || (mode === 'system' && matchMedia('(prefers-color-scheme: dark)').matches);
  try {
    const mode = localStorage.getItem('vostrel.theme.mode');
    document.documentElement.dataset.theme = isDark(mode) ? 'dark' : 'light';
  } catch {
    // Without storage there is no choice to honour.
  }
})();
