import { execFile, spawn } from 'node:child_process';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';
import { openDisplay } from '../display.mjs';
import { eventually } from '../eventually';
import { type Color, findPixelsByColor } from './screen';

const run = promisify(execFile);

const PAUSE_MS = 500;

/** Simulates a user at a separate computer, who only has a screen, a keyboard and a pointer. */
export class SimulatedUser {
  private constructor(
    private readonly pictureFile: string,
    readonly stop: () => Promise<void>,
  ) {}

  static async start(): Promise<SimulatedUser> {
    const folder = await mkdtemp(join(tmpdir(), 'screen-'));
    // `-r` turns off key repeat, because a busy computer may release a key too late. `-noreset` keeps the display
    // running after its last program has ended.
    const closeDisplay = await openDisplay('-fbdir', folder, '-r', '-noreset');
    // Selects a keyboard layout with which accented letters can be typed.
    await run('setxkbmap', ['us', 'altgr-intl']);
    const windows = spawn('openbox', { stdio: 'ignore', env: { ...process.env, HOME: folder } });
    const person = new SimulatedUser(join(folder, 'Xvfb_screen0'), async () => {
      windows.kill();
      closeDisplay();
      await removeFolderWithRetries(folder);
    });
    await eventually(() => person.move('get_desktop'));
    return person;
  }

  async press(...keys: string[]): Promise<void> {
    await this.move('key', ...keys);
  }

  /** Types text, with Shift+Enter for line breaks, because Enter would send it. */
  async type(text: string): Promise<void> {
    for (const [index, line] of text.split('\n').entries()) {
      if (index > 0) await this.press('shift+Return');
      await this.move('type', '--delay', '1', '--', line);
    }
  }

  /**
   * Waits until at least `points` pixels have the color, and returns the position of the lowest one. The default is low
   * because a letter covers only a few pixels.
   */
  async waitForColor(colour: Color, points = 5): Promise<{ x: number; y: number }> {
    return eventually(async () => {
      const places = await findPixelsByColor(this.pictureFile, colour);
      const lowest = places.at(-1);
      if (lowest && places.length >= points) return lowest;
      throw new Error(`${places.length} points have the colour ${colour}.`);
    });
  }

  /**
   * Clicks the lowest pixel that has the given color. First waits until this pixel stops moving, because an answer that
   * is still growing pushes down the content below it.
   */
  async click(colour: Color): Promise<void> {
    let place = await this.waitForColor(colour);
    for (let isMoving = true; isMoving; ) {
      await pause(PAUSE_MS);
      const now = await this.waitForColor(colour);
      isMoving = now.x !== place.x || now.y !== place.y;
      place = now;
    }
    await this.move('mousemove', String(place.x), String(place.y), 'click', '1');
  }

  /** Waits until the focused window has this title. */
  async waitForWindow(title: string): Promise<void> {
    await eventually(async () => {
      const shown = await this.move('getactivewindow', 'getwindowname');
      if (!shown.startsWith(title)) throw new Error(`Not in “${title}”, but in “${shown.trim()}”.`);
    });
  }

  /** Minimizes the focused window, and restores it after a pause. */
  async minimizeAndRestore(): Promise<void> {
    const window = (await this.move('getactivewindow')).trim();
    await this.move('windowminimize', window);
    await pause(PAUSE_MS);
    await this.move('windowactivate', window);
    await pause(PAUSE_MS);
  }

  private async move(...how: string[]): Promise<string> {
    return (await run('xdotool', how)).stdout;
  }
}
