import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, it } from 'vitest';
import { Person } from './by-hand/person';
import type { Colour } from './by-hand/screen';
import { FIELD, FILE_FIELD, ICON, TellingPage } from './by-hand/telling-page';
import { StartedApplication } from './started-application';

/** What nothing else on the screen has. */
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

/** On a busy machine the first page may be given up before its browser has begun. */
const openPage = (address: string) => `use browser_open {"url": "${address}frame"}
use browser_open {"url": "${address}"}`;

/**
 * The driver of other tests wakes what waits, holds the focus, types without a keyboard and answers
 * dialogs. Here is none: each test goes on where the one before has led its user.
 */
describe.skipIf(process.platform !== 'linux')('with a screen, a keyboard and a pointer', () => {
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

  /** In a browser that the application opens. */
  async function signIn() {
    await person.click(GOOGLE);
    await person.click(HOST);
  }

  async function createProject() {
    await person.click(CREATE_PROJECT);
    await person.see(FOCUSED_FIELD, 500);
    await person.type('moon');
    await person.press('Return');
    // It is dimmed as long as the dialog is open.
    await person.see(OPENROUTER);
  }

  it('one sees the colours of code, and a diagram', async () => {
    await person.press('ctrl+shift+l');
    await person.type(CODE_AND_DIAGRAM);
    await person.press('Return');
    await person.see(CODE_FUNCTION);
    await person.see(BOX);
  });

  it('one gets a page beside the chat, whose workers begin', async () => {
    await person.type(openPage(page.address));
    await person.press('Return');
    await page.tells('worker: works');
  });

  it('one writes accents into the page, also once the window was put away', async () => {
    await person.click(FIELD);
    await person.press('dead_acute', 'e');
    await page.tells('field: é');
    // Once more where a busy machine has not even noticed it.
    await page.tells('field: éb', async () => {
      await person.putAwayAndBack();
      await person.press('b');
    });
  });

  it('one gives a file to another site’s frame in the page', async () => {
    const file = join(application.home, 'note.txt');
    await writeFile(file, 'from the disk');
    await person.click(FILE_FIELD);
    await person.isIn('Choose a file');
    await person.type(file);
    await person.press('Return');
    await page.tells('file: from the disk');
  });

  it('one sees the colours of a diff, and finds in the page what one has written there', async () => {
    await person.press('F6', 'ctrl+shift+l');
    await person.type(`write moon.ts: const moon = 'full';`);
    await person.press('Return');
    await person.see(ADDED_LINES);
    // Meanwhile the agent comes to its end, and the chat to a folder of its own.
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
