import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';

async function startScreen(size: string): Promise<string> {
  const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', `${size}x24`], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(() => void screen.kill());
  const [number] = await once(screen.stdout, 'data');
  return `:${String(number).trim()}`;
}

it('the window reopens with its last position and size, or is made smaller if the screen is now too small', async () => {
  const cloud = await TestCloud.start();
  const env = { DISPLAY: await startScreen('2560x1440') };
  const application = await TestApplication.start(cloud.address, env);
  onTestFinished(async () => {
    await application.remove();
    await cloud.stop();
  });

  const openWindow = async () => {
    const page = await application.page();
    await page.getByRole('button', { name: 'Continue with GitHub' }).waitFor(WAIT);
    const session = await page.context().newCDPSession(page);
    const { windowId } = await session.send('Browser.getWindowForTarget');
    const place = async () => {
      const { bounds } = await session.send('Browser.getWindowBounds', { windowId });
      return [bounds.left, bounds.top, bounds.width, bounds.height];
    };
    return { session, windowId, place };
  };

  const { session, windowId, place } = await openWindow();
  const bounds = { left: 1180, top: 440, width: 1320, height: 910 };
  await session.send('Browser.setWindowBounds', { windowId, bounds });
  const chosen = Object.values(bounds);
  await eventually(async () => expect(await place()).toEqual(chosen));
  const kept = join(application.userDataFolder, 'window-place.json');
  await eventually(async () =>
    expect(Object.values(JSON.parse(await readFile(kept, 'utf8')))).toEqual(chosen),
  );
  await application.stop();

  await application.resume();
  const second = await openWindow();
  await eventually(async () => expect(await second.place()).toEqual(chosen));
  await application.stop();

  env.DISPLAY = await startScreen('1280x720');
  await application.resume();
  const third = await openWindow();
  await eventually(async () => {
    const [left, top, width = 0, height = 0] = await third.place();
    expect([left, top]).toEqual([0, 0]);
    expect(width <= 1280 && height <= 720).toBe(true);
  });
});
