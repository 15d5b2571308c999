import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { it } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { openDisplay } from './display.mjs';
import { WAIT } from './eventually';
import { FolderChooser } from './folder-chooser';
import { sendPrompt } from './send-prompt';
import { chooseProject } from './sidebar-steps';
import { WorkingApplication } from './working-application';

it('if the user skips the setup of a new project, agents ask for permission in that project', async () => {
  const closeDisplay = await openDisplay();
  const working = await WorkingApplication.start(makeRepository, {
    DISPLAY: process.env.DISPLAY ?? '',
  });
  try {
    const { page, application } = working;
    const chooser = await FolderChooser.install(application.home);
    const folder = join(application.home, 'bakery');
    await mkdir(folder);
    await makeRepository(folder);
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click(WAIT);
    const permissions = (name: string) =>
      page.getByRole('main').getByRole('button', { name }).waitFor(WAIT);

    await permissions('Full access');
    await press('New project');
    await page.getByRole('menuitem', { name: 'Open existing folder' }).click(WAIT);
    await chooser.opened();
    await chooser.choose(folder);
    await press('Not Now');
    await page.getByRole('heading', { name: 'What you want to build on bakery' }).waitFor(WAIT);
    await permissions('Ask first');

    const vars = [{ name: 'OVEN_KEY', description: 'Opens the oven', secret: true }];
    const wanted = JSON.stringify({ env_file_path: '.env', vars });
    await sendPrompt(page, `use request_env_values ${wanted}`);
    await page.getByText('OVEN_KEY').first().waitFor(WAIT);
    await chooseProject(page, 'Shop');
    const mark = page.getByRole('img', { name: 'Another project is waiting for your answer' });
    await mark.waitFor(WAIT);
    await permissions('Full access');
  } finally {
    await working.stop();
    closeDisplay();
  }
});
