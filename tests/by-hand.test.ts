import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, it } from 'vitest';
import { Person } from './by-hand/person';
import type { Colour } from './by-hand/screen';
import { FIELD, FILE_FIELD, ICON, TellingPage } from './by-hand/telling-page';
import { StartedApplication } from './started-application';

/** Colors that appear nowhere else on the screen. */
const GOOGLE: Colour = [234, 67, 53];
const HOST: Colour = [65, 33, 47];
const CREATE_PROJECT: Colour = [68, 89, 127];
const FOCUSED_FIELD: Colour = [78, 97, 208];
const OPENROUTER: Colour = [118, 36, 244];
const CODE_FUNCTION: Colour = [110, 75, 182];
const CODE_KEYWORD: Colour = [166, 42, 54];
const BOX: Colour = [255, 0, 255];
const ADDED_LINES: Colour = [26, 106, 66];

const CODE_AND_DIAGRAM = `search for
\`\`\`ts
rise();
\`\`\`
and
\`\`\`mermaid
graph LR
one --> two
style one fill:#f0f
\`\`\`
too`;

/** Opens two pages, because the first one may fail on a busy computer before its browser has started. */
const openPage = (address: string) => `use browser_open {"url": "${address}frame"}
use browser_open {"url": "${address}"}`;

/**
 * Drives the application like a user, with an X display, a pointer and a keyboard. Playwright would activate background
 * pages, keep the focus, send text without keys and answer dialogs. Each test continues where the previous one ended.
 */
describe.skipIf(process.platform !== 'linux')('the application with real input', () => {
  let person: Person;
  let page: TellingPage;
  let application: StartedApplication;

  beforeAll(async () => {
    page = await TellingPage.serve();
    person = await Person.sitDown();
    application = await StartedApplication.start([], {
      env: { DISPLAY: String(process.env.DISPLAY), VOSTREL_TEST_DEBUGGING_PORT: '' },
    });
    await application.says('Vostrel is ready.');
    await signIn();
    await createProject();
  });
  afterAll(async () => {
    await application?.remove();
    await person?.leave();
    page?.close();
  });

  /** Signs in using the browser that the application opens. */
  async function signIn() {
    await person.click(GOOGLE);
    await person.click(HOST);
  }

  async function createProject() {
    await person.click(CREATE_PROJECT);
    await person.see(FOCUSED_FIELD, 500);
    await person.type('moon');
    await person.press('Return');
    // The icon has this color only after the dialog has closed.
    await person.see(OPENROUTER);
  }

  it('displays highlighted code and a diagram', async () => {
    await person.press('ctrl+shift+l');
    await person.type(CODE_AND_DIAGRAM);
    await person.press('Return');
    await person.see(CODE_FUNCTION);
    await person.see(BOX);
  });

  it('opens a page next to the chat, and starts its workers', async () => {
    await person.type(openPage(page.address));
    await person.press('Return');
    await page.tells('worker: works');
  });

  it('accepts accented letters in the page, also after the window was minimized', async () => {
    await person.click(FIELD);
    await person.press('dead_acute', 'e');
    await page.tells('field: é');
    // Tries again if a busy computer hasn't noticed the first attempt.
    await page.tells('field: éb', async () => {
      await person.putAwayAndBack();
      await person.press('b');
    });
  });

  it('lets the user choose a file in a frame of another site', async () => {
    const file = join(application.home, 'note.txt');
    await writeFile(file, 'from the disk');
    await person.click(FILE_FIELD);
    await person.isIn('Choose a file');
    await person.type(file);
    await person.press('Return');
    await page.tells('file: from the disk');
  });

  it('displays a highlighted diff, and keeps the text that was typed into the page', async () => {
    await person.press('F6', 'ctrl+shift+l');
    await person.type(`write moon.ts: const moon = 'full';`);
    await person.press('Return');
    await person.see(ADDED_LINES);
    // Meanwhile, the agent finishes, and the chat moves to a worktree.
    await page.tells(/^field: éb+c+$/, async () => {
      await person.click(FIELD);
      await person.press('End', 'c');
    });
    await person.click(ADDED_LINES);
    await person.see(CODE_KEYWORD);
    await person.click(ICON);
    await person.click(FIELD);
    await person.press('End', 'd');
    await page.tells(/^field: éb+c+d$/);
  });
});
