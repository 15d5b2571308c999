import { PROMPT_LINK_ID_PATTERN } from '../../../shared/prompt-link-id';
import { parseAppRoute } from './app-route';

export interface HistoryControls {
  canNavigateBack: boolean;
  canNavigateForward: boolean;
}

const NAVIGATION_EVENT = 'vostrel:navigation';
/** The browser does not tell how far one can go back, so each entry carries its number. */
const INDEX_KEY = '__vostrelHistoryIndex';

/** A page from a file has no paths of its own: the route then stands after the "#". */
export const usesHashRouting = () => window.location.protocol === 'file:';

export function readHistoryIndex(): number {
  const index: unknown = usesHashRouting() ? 0 : window.history.state?.[INDEX_KEY];
  return typeof index === 'number' ? index : 0;
}

let currentIndex = readHistoryIndex();
let furthestIndex = currentIndex;

export function currentRoutePath(): string {
  return usesHashRouting() ? window.location.hash.slice(1) || '/' : window.location.pathname;
}

const currentQuery = () =>
  usesHashRouting() ? currentRoutePath().replace(/^[^?]*/, '') : window.location.search;

export const routeInviteToken = () => parseAppRoute(currentRoutePath()).inviteToken ?? null;
export const isInviteRoute = () => routeInviteToken() !== null;

/** The message that the address asks to show in its conversation. */
export function readRoutePromptId(conversationId: string | null): string | null {
  const id = new URLSearchParams(currentQuery()).get('prompt') ?? '';
  return conversationId && PROMPT_LINK_ID_PATTERN.test(id) ? id : null;
}

export function dispatchNavigationEvent(): void {
  window.dispatchEvent(new Event(NAVIGATION_EVENT));
}

/** Hears every change of the route, ours and the browser's own. */
export function subscribeToNavigation(listener: (event: Event) => void): () => void {
  const events = ['popstate', 'hashchange', NAVIGATION_EVENT];
  for (const event of events) window.addEventListener(event, listener);
  return () => {
    for (const event of events) window.removeEventListener(event, listener);
  };
}

export function navigateTo(route: string): void {
  if (usesHashRouting()) {
    if (currentRoutePath() === route) return;
    window.location.hash = route;
  } else {
    if (window.location.pathname + window.location.search === route) return;
    currentIndex++;
    furthestIndex = currentIndex;
    window.history.pushState({ ...window.history.state, [INDEX_KEY]: currentIndex }, '', route);
  }
  dispatchNavigationEvent();
}

/** Another address for the place where the history already stands. */
export function replaceRoute(route: string): void {
  const address = usesHashRouting() ? `#${route}` : route;
  window.history.replaceState(window.history.state, '', address);
}

/** Begins anew at this address: what the browser holds before it is not offered any more. */
export function restartHistory(route: string): void {
  replaceRoute(route);
  if (usesHashRouting()) return;
  currentIndex = 0;
  furthestIndex = 0;
  window.history.replaceState({ ...window.history.state, [INDEX_KEY]: 0 }, '');
}

export function ensureHistoryIndex(): void {
  const { state } = window.history;
  if (usesHashRouting() || typeof state?.[INDEX_KEY] === 'number') return;
  window.history.replaceState({ ...state, [INDEX_KEY]: currentIndex }, '');
}

/** To be called whenever the browser has moved in its history. */
export function syncHistoryIndex(): void {
  if (usesHashRouting()) return;
  currentIndex = readHistoryIndex();
  furthestIndex = Math.max(furthestIndex, currentIndex);
}

export function readHistoryControls(): HistoryControls {
  if (usesHashRouting()) {
    return { canNavigateBack: window.history.length > 1, canNavigateForward: false };
  }
  return { canNavigateBack: currentIndex > 0, canNavigateForward: currentIndex < furthestIndex };
}
