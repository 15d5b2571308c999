import { execFile, spawn } from 'node:child_process';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';
import { openDisplay } from '../display.mjs';
import { eventually } from '../eventually';
import { type Colour, findColour } from './screen';

const run = promisify(execFile);

/** Nobody is quicker. */
const A_MOMENT_MS = 500;

/** Somebody at a computer of their own, with nothing but a screen, a keyboard and a pointer. */
export class Person {
  private constructor(
    private readonly pictureFile: string,
    readonly leave: () => Promise<void>,
  ) {}

  static async sitDown(): Promise<Person> {
    const folder = await mkdtemp(join(tmpdir(), 'screen-'));
    // On a busy machine a key would be held for so long that it repeats itself. And the display would
    // begin anew, and refuse others for a moment, whenever its only program has ended.
    const closeDisplay = await openDisplay('-fbdir', folder, '-r', '-noreset');
    // Accents lie on dead keys that are reached with AltGr.
    await run('setxkbmap', ['us', 'altgr-intl']);
    const windows = spawn('openbox', { stdio: 'ignore', env: { ...process.env, HOME: folder } });
    const person = new Person(join(folder, 'Xvfb_screen0'), async () => {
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

  /** A new line begins without sending what stands there. */
  async type(text: string): Promise<void> {
    for (const [index, line] of text.split('\n').entries()) {
      if (index > 0) await this.press('shift+Return');
      await this.move('type', '--delay', '1', '--', line);
    }
  }

  /** Answers the lowest place with the colour, once as many points have it: a letter has but a few. */
  async see(colour: Colour, points = 5): Promise<{ x: number; y: number }> {
    return eventually(async () => {
      const places = await findColour(this.pictureFile, colour);
      const lowest = places.at(-1);
      if (lowest && places.length >= points) return lowest;
      throw new Error(`${places.length} points have the colour ${colour}.`);
    });
  }

  /** Once it rests: an answer that grows moves what stands below. */
  async click(colour: Colour): Promise<void> {
    let place = await this.see(colour);
    for (let isMoving = true; isMoving; ) {
      await pause(A_MOMENT_MS);
      const now = await this.see(colour);
      isMoving = now.x !== place.x || now.y !== place.y;
      place = now;
    }
    await this.move('mousemove', String(place.x), String(place.y), 'click', '1');
  }

  /** Waits until the window that has the keyboard is called so. */
  async isIn(title: string): Promise<void> {
    await eventually(async () => {
      const shown = await this.move('getactivewindow', 'getwindowname');
      if (!shown.startsWith(title)) throw new Error(`Not in “${title}”, but in “${shown.trim()}”.`);
    });
  }

  /** Puts the window in front away, and brings it back when a moment has gone. */
  async putAwayAndBack(): Promise<void> {
    const window = (await this.move('getactivewindow')).trim();
    await this.move('windowminimize', window);
    await pause(A_MOMENT_MS);
    await this.move('windowactivate', window);
    await pause(A_MOMENT_MS);
  }

  private async move(...how: string[]): Promise<string> {
    return (await run('xdotool', how)).stdout;
  }
}
