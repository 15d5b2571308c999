import { type Browser, chromium } from 'playwright-core';
import {
  createDisableFeaturesSwitch,
  createMemoryReuseSwitches,
} from '../base/node/browser-process';
import { findBrowser } from '../base/node/find-browser';

/** What the driver turns on and off by itself: a second list of ours takes the place of its own. */
const ON_FOR_THE_DRIVER = ['CDPScreenshotNewSurface'];
const OFF_FOR_THE_DRIVER = [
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

/** The browser that also shows the application's windows, without a visible one. */
export async function openBrowser(): Promise<Browser> {
  const isRoot = process.getuid?.() === 0;
  return chromium.launch({
    executablePath: await findBrowser(),
    args: [
      ...createMemoryReuseSwitches(...ON_FOR_THE_DRIVER),
      createDisableFeaturesSwitch(...OFF_FOR_THE_DRIVER),
      ...(isRoot ? ['--no-sandbox'] : []),
    ],
  });
}
