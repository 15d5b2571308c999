import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, it } from 'vitest';
import { FIELD, FILE_FIELD, ICON, ReportingPage } from './real-input/reporting-page';
import type { Color } from './real-input/screen';
import { SimulatedUser } from './real-input/simulated-user';
import { StartedApplication } from './started-application';

/** The colors by which the test finds elements on the screen. Nothing else on the screen has these colors. */
const GOOGLE: Color = [234, 67, 53];
const HOST: Color = [65, 33, 47];
const CREATE_PROJECT: Color = [68, 89, 127];
const FOCUSED_FIELD: Color = [78, 97, 208];
const OPENROUTER: Color = [118, 36, 244];
const CODE_FUNCTION: Color = [110, 75, 182];
const CODE_KEYWORD: Color = [166, 42, 54];
const BOX: Color = [255, 0, 255];
const ADDED_LINES: Color = [26, 106, 66];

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

/** Opens two pages, because the first one may fail on a busy computer while the browser is still starting. */
const openPage = (address: string) => `use browser_open {"url": "${address}frame"}
use browser_open {"url": "${address}"}`;

/**
 * Drives the application like a user, with an X display, a pointer and a keyboard. Doesn't use Playwright, because it
 * would activate background pages, keep the focus, enter text without key events and answer dialogs. Each test
 * continues where the previous one ended.
 */
describe.skipIf(process.platform !== 'linux')(
  'the application with real mouse and keyboard input',
  () => {
    let person: SimulatedUser;
    let page: ReportingPage;
    let application: StartedApplication;

    beforeAll(async () => {
      page = await ReportingPage.serve();
      person = await SimulatedUser.start();
      application = await StartedApplication.start([], {
        env: { DISPLAY: String(process.env.DISPLAY), VOSTREL_TEST_DEBUGGING_PORT: '' },
      });
      await application.waitForOutput('Vostrel is ready.');
      await signIn();
      await createProject();
    });
    afterAll(async () => {
      await application?.remove();
      await person?.stop();
      page?.close();
    });

    /** Signs in using the browser that the application opens. */
    async function signIn() {
      await person.click(GOOGLE);
      await person.click(HOST);
    }

    async function createProject() {
      await person.click(CREATE_PROJECT);
      await person.waitForColor(FOCUSED_FIELD, 500);
      await person.type('moon');
      await person.press('Return');
      // Waits until the OpenRouter icon has the color that it gets while the dialog is open.
      await person.waitForColor(OPENROUTER);
    }

    it('displays highlighted code and a diagram', async () => {
      await person.press('ctrl+shift+l');
      await person.type(CODE_AND_DIAGRAM);
      await person.press('Return');
      await person.waitForColor(CODE_FUNCTION);
      await person.waitForColor(BOX);
    });

    it('can open a web page that uses web workers', async () => {
      await person.type(openPage(page.address));
      await person.press('Return');
      await page.waitForReport('worker: works');
    });

    it('accepts accented letters in the page, also after the window was minimized', async () => {
      await person.click(FIELD);
      await person.press('dead_acute', 'e');
      await page.waitForReport('field: é');
      await page.waitForReport('field: éb', async () => {
        await person.minimizeAndRestore();
        await person.press('b');
      });
    });

    it('lets the user choose a file in an iframe from another site', async () => {
      const file = join(application.home, 'note.txt');
      await writeFile(file, 'from the disk');
      await person.click(FILE_FIELD);
      await person.waitForWindow('Choose a file');
      await person.type(file);
      await person.press('Return');
      await page.waitForReport('file: from the disk');
    });

    it('keeps text that the user types into a web page while the agent is working', async () => {
      await person.press('F6', 'ctrl+shift+l');
      await person.type(`write moon.ts: const moon = 'full';`);
      await person.press('Return');
      await person.waitForColor(ADDED_LINES);
      await page.waitForReport(/^field: éb+c+$/, async () => {
        await person.click(FIELD);
        await person.press('End', 'c');
      });
      await person.click(ADDED_LINES);
      await person.waitForColor(CODE_KEYWORD);
      await person.click(ICON);
      await person.click(FIELD);
      await person.press('End', 'd');
      await page.waitForReport(/^field: éb+c+d$/);
    });
  },
);
