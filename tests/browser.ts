import { type Browser, chromium } from 'playwright-core';
import {
  createBrowserSwitchToDisableFeatures,
  getBrowserSwitchesForFasterMemoryAllocation,
} from '../base/node/browser-process';
import { findBrowser } from '../base/node/find-browser';

/**
 * The features that Playwright enables and disables in Chromium. They are repeated here because the switches below
 * replace Playwright's own.
 */
const ENABLED_BY_PLAYWRIGHT = ['CDPScreenshotNewSurface'];
const DISABLED_BY_PLAYWRIGHT = [
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'BoundaryEventDispatchTracksNodeRemoval',
  'DestroyProfileOnBrowserClose',
  'DialMediaRouteProvider',
  'GlobalMediaControls',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'ThirdPartyStoragePartitioning',
  'AutoDeElevate',
  'RenderDocument',
  'OptimizationHints',
];

/** Starts the same browser that displays the application's windows, but without a visible window. */
export async function openBrowser(): Promise<Browser> {
  const isRoot = process.getuid?.() === 0;
  return chromium.launch({
    executablePath: await findBrowser(),
    args: [
      ...getBrowserSwitchesForFasterMemoryAllocation(...ENABLED_BY_PLAYWRIGHT),
      createBrowserSwitchToDisableFeatures(...DISABLED_BY_PLAYWRIGHT),
      ...(isRoot ? ['--no-sandbox'] : []),
    ],
  });
}
