import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { requestLikeBrowser } from '../local/cloud/deployments/deployment-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { WorkingApplication } from './working-application';

const SECRET = 'k3y of the shop';
const SERVER = `require('node:http').createServer((request, response) => response.end('Hello ' + process.env.GREETING_KEY + ' ' + process.env.MORE)).listen(process.env.PORT, process.env.HOST);`;
const manifest = (build: string) => JSON.stringify({ scripts: { build, start: 'node server.js' } });

let working: WorkingApplication;

beforeEach(async () => {
  working = await WorkingApplication.startInRepository();
});
afterEach(() => working.stop());

it('an agent publishes an app, asks for its environment variables, and repairs a failed build', async () => {
  const { page, project } = working;
  const panel = page.locator('.right-rail__slot');
  const press = (name: string, place = panel) =>
    place.getByRole('button', { name, exact: true }).click(WAIT);
  await sendPrompt(
    page,
    [
      `write server.js: ${SERVER}`,
      `write package.json: ${manifest('echo With $GREETING_KEY')}`,
      'write .env.example: GREETING_KEY=',
      'use publish_current_workspace',
    ].join('\n'),
  );
  await panel.getByLabel('Value for GREETING_KEY').fill(SECRET, WAIT);
  expect(await findSeriousAccessibilityProblems(page, '.right-rail__slot')).toEqual([]);
  // Opens another tool before sending the value, as a user might do to look something up.
  await press('Open side panel tab');
  await panel.getByRole('button', { name: /^Changes/ }).click(WAIT);
  await panel.getByRole('tab', { name: 'Publish' }).click(WAIT);
  await press('Continue publishing');
  const address = panel.locator('.published-address__url');
  await address.waitFor(WAIT);
  const url = await address.innerText();
  const shows = (text: string) =>
    eventually(async () => expect((await requestLikeBrowser(url)).text).toBe(text));
  await shows(`Hello ${SECRET} undefined`);

  await panel.getByRole('tab', { name: 'Environment' }).click(WAIT);
  await press('Replace GREETING_KEY');
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('New value for GREETING_KEY').fill('n3w', WAIT);
  await press('Save and publish', dialog);
  await shows('Hello n3w undefined');
  await panel.getByText('Environment update queued').waitFor({ state: 'detached', ...WAIT });
  await press('Add Variable');
  await dialog.getByLabel('Variable name').fill('MORE', WAIT);
  await dialog.getByLabel('Value for MORE').fill('thanks', WAIT);
  await press('Add and publish', dialog);
  await shows('Hello n3w thanks');
  await sendPrompt(page, 'use update_deployment_environment {"names": ["MAIL_KEY"]}');
  await panel.getByRole('listitem').filter({ hasText: 'MAIL_KEYMissing' }).waitFor(WAIT);

  const broken = `console.log('Error: ' + process.env.GREETING_KEY + '\\nedit package.json: node build.js => true'); process.exit(1);`;
  await sendPrompt(
    page,
    [
      `write build.js: ${broken}`,
      `write package.json: ${manifest('node build.js')}`,
      'use publish_current_workspace',
    ].join('\n'),
  );
  await press('Fix with Agent');
  const prompt = page.getByRole('paragraph').filter({ hasText: 'Fix this project’s failed' });
  await prompt.waitFor(WAIT);
  await working.allowOnce();
  await page.getByText('1 file changed').waitFor(WAIT);
  expect(await page.locator('body').innerHTML()).not.toMatch(/k3y|n3w/);
  await page.getByRole('button', { name: 'Publish current workspace' }).click(WAIT);
  await press('Publish', page.getByRole('dialog'));
  await eventually(async () =>
    expect(await readFile(join(project, 'package.json'), 'utf8')).toBe(`${manifest('true')}\n`),
  );
  await panel.getByText('Success').first().waitFor(WAIT);
  await shows('Hello n3w thanks');
});
