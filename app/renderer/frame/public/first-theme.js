// Sets the theme before the first paint, so that a dark window doesn't flash white. The page's `ThemeRoot` takes over
// once it is loaded.
(() => {
  const isDark = (mode) =>
    mode === 'dark' || (mode === 'system' && matchMedia('(prefers-color-scheme: dark)').matches);
  try {
    const mode = localStorage.getItem('vostrel.theme.mode');
    document.documentElement.dataset.theme = isDark(mode) ? 'dark' : 'light';
  } catch {
    // Without access to the storage, the theme isn't known.
  }
})();
