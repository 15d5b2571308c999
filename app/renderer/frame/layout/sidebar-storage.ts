/*
 * Reads and writes the sidebar's width and collapsed state as text in `localStorage`, and holds
 * the width limits that stored values and resizing share.
 */
import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';

export const SIDEBAR_WIDTH = { default: 272, min: 240, max: 400 };

const COLLAPSED_KEY = 'vostrel.sidebar.collapsed';
const WIDTH_KEY = 'vostrel.sidebar.width.v3';

export const clampSidebarWidth = (width: number) =>
  Math.min(SIDEBAR_WIDTH.max, Math.max(SIDEBAR_WIDTH.min, Math.round(width)));

export function readSidebarWidth(): number {
  const width = Number(readStoredText(getWindowStorage('localStorage'), WIDTH_KEY));
  // `Number` turns null into 0 and other words into NaN, so both get the default instead of the
  // minimum.
  return Number.isFinite(width) && width > 0 ? clampSidebarWidth(width) : SIDEBAR_WIDTH.default;
}

export const writeSidebarWidth = (width: number) =>
  writeStoredText(getWindowStorage('localStorage'), WIDTH_KEY, String(width));

/**
 * Anything but exactly `1` counts as expanded, including a missing entry.
 */
export const readSidebarCollapsed = () =>
  readStoredText(getWindowStorage('localStorage'), COLLAPSED_KEY) === '1';

export const writeSidebarCollapsed = (collapsed: boolean) =>
  writeStoredText(getWindowStorage('localStorage'), COLLAPSED_KEY, collapsed ? '1' : '0');
