/*
 * Keeps the chosen mode in React state, derives the theme to display from it, and shares both
 * through a context. The mode is read from `localStorage` once at the start and written back after
 * each change. In system mode, the theme follows the media query for dark colors. Components read
 * the result with `useTheme`, which requires a `ThemeRoot` above them.
 */
import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react';
import { getMediaQuery } from './media';

export type ThemeMode = 'light' | 'dark' | 'system';
export type ResolvedTheme = 'light' | 'dark';

export type Theme = {
  themeMode: ThemeMode;
  resolvedTheme: ResolvedTheme;
  setThemeMode: (mode: ThemeMode) => void;
};

const storageKey = 'vostrel.theme.mode';
const darkScheme = '(prefers-color-scheme: dark)';

const ThemeContext = createContext<Theme | null>(null);

/**
 * Accepts only the stored values `dark` and `system`. A missing or unknown value gives light, and
 * so does a storage that throws.
 */
function readMode(): ThemeMode {
  try {
    const storedMode = localStorage.getItem(storageKey);
    return storedMode === 'dark' || storedMode === 'system' ? storedMode : 'light';
  } catch {
    return 'light';
  }
}

function storeMode(mode: ThemeMode): void {
  try {
    localStorage.setItem(storageKey, mode);
  } catch {
    // The theme can't be stored, so it only applies until the page is closed.
  }
}

const readSystemScheme = (): ResolvedTheme =>
  getMediaQuery(darkScheme)?.matches ? 'dark' : 'light';

function useSystemScheme(): ResolvedTheme {
  const [scheme, setScheme] = useState(readSystemScheme);
  useEffect(() => {
    const query = getMediaQuery(darkScheme);
    const update = () => setScheme(readSystemScheme());
    // The scheme may have changed between the first render and this effect, before there was a
    // listener.
    update();
    query?.addEventListener('change', update);
    return () => query?.removeEventListener('change', update);
  }, []);
  return scheme;
}

/** Manages the light, dark or system theme, and applies it to the document. */
export function ThemeRoot({
  onModeChange,
  children,
}: {
  /** Called with the initial mode, and again whenever the user chooses another one. */
  onModeChange?(mode: ThemeMode): void;
  children?: ReactNode;
}) {
  const [themeMode, setThemeMode] = useState(readMode);
  const systemScheme = useSystemScheme();
  // With the mode `system` and a dark system, this is `dark`. With the mode `light`, the system's
  // scheme has no effect.
  const resolvedTheme = themeMode === 'system' ? systemScheme : themeMode;

  // Also runs on mounting, which replaces an invalid stored value. Pass a stable `onModeChange`,
  // because a new function identity runs this again with the same mode.
  useEffect(() => {
    storeMode(themeMode);
    onModeChange?.(themeMode);
  }, [themeMode, onModeChange]);

  // A layout effect runs before the browser paints, so the page doesn't flash in the previous
  // theme.
  useLayoutEffect(() => {
    for (const element of [document.documentElement, document.body]) {
      element.classList.toggle('dark', resolvedTheme === 'dark');
      element.dataset.theme = resolvedTheme;
    }
  }, [resolvedTheme]);

  const theme = useMemo(
    () => ({ themeMode, resolvedTheme, setThemeMode }),
    [themeMode, resolvedTheme],
  );
  return <ThemeContext value={theme}>{children}</ThemeContext>;
}

export function useTheme(): Theme {
  const theme = useContext(ThemeContext);
  if (!theme) throw new Error('useTheme must be used inside <ThemeRoot>');
  return theme;
}
