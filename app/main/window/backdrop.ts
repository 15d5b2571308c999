/*
 * Switches the window between a translucent and an opaque backdrop. `installWindowBackdrop`
 * gathers the facts again whenever the window, the displays or the theme change, lets
 * `resolveWindowBackdrop` decide, and touches the window only if the result differs from the one
 * applied last.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import type { DesktopShell, Rectangle, ShellWindow, Unsubscribe } from '../../shell';

/** What lies behind the page on macOS. */
export interface WindowBackdrop {
  background: string;
  vibrancy: string | null;
}

export const TRANSLUCENT_BACKDROP: WindowBackdrop = { background: '#00000000', vibrancy: 'menu' };
const OPAQUE_LIGHT = '#f9f9f9';
const OPAQUE_DARK = '#000000';

/** In device pixels: translucency over so many costs more than it gives. */
const LARGE_WINDOW_LONG_EDGE = 3840;
const LARGE_WINDOW_SHORT_EDGE = 2160;

export interface BackdropFacts {
  bounds: Rectangle;
  scaleFactor: number;
  isFocused: boolean;
  prefersDark: boolean;
}

export function resolveWindowBackdrop(facts: BackdropFacts): WindowBackdrop {
  // Bounds are scaled to device pixels first: 1920 × 1080 at factor 2 counts as 3840 × 2160 and is
  // large.
  const width = facts.bounds.width * facts.scaleFactor;
  const height = facts.bounds.height * facts.scaleFactor;
  // Comparing the longer and shorter edge treats upright windows the same way. Both limits must be
  // reached.
  const isLarge =
    Math.max(width, height) >= LARGE_WINDOW_LONG_EDGE &&
    Math.min(width, height) >= LARGE_WINDOW_SHORT_EDGE;
  if (facts.isFocused && !isLarge) return TRANSLUCENT_BACKDROP;
  return { background: facts.prefersDark ? OPAQUE_DARK : OPAQUE_LIGHT, vibrancy: null };
}

export function installWindowBackdrop(
  { displays, theme }: Pick<DesktopShell, 'displays' | 'theme'>,
  window: ShellWindow,
): Unsubscribe {
  let applied: WindowBackdrop | null = null;
  const apply = () => {
    if (window.isDestroyed()) return;
    const bounds = window.bounds();
    const next = resolveWindowBackdrop({
      bounds,
      scaleFactor: displays.scaleFactor(bounds),
      isFocused: window.isFocused(),
      prefersDark: theme.prefersDark(),
    });
    // Moving and resizing can fire often, so an unchanged backdrop isn't set again.
    if (next.background === applied?.background && next.vibrancy === applied.vibrancy) return;
    applied = next;
    window.setBackground(next.background);
    window.setVibrancy(next.vibrancy);
  };
  for (const event of ['focus', 'blur', 'resize', 'move', 'show'] as const) window.on(event, apply);
  const cleanUps = new CleanUps();
  cleanUps.add(displays.on('changed', apply), theme.on('changed', apply));
  // Sets the first backdrop without waiting for an event.
  apply();
  return cleanUps.run;
}
