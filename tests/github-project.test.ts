/*
 * Follows a project from its creation to a merged pull request, by clicking through the
 * application's window as a user does. A simulated GitHub receives the pushes, and the test reads
 * its repositories directly to check what has arrived. The steps build on each other: the first
 * prompt and sync put a file on GitHub, then a second prompt and a commit made outside the
 * application lead to the pull request.
 */
import { appendFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFailed, vi } from 'vitest';
import { runGit } from '../base/node/git/run-git-fixture';
import { TestApplication, TestCloud } from './application-fixture';
import { openDisplay } from './display.mjs';
import { eventually, WAIT } from './eventually';
import { GitHub, isGhInstalled } from './github/github';
import { sendPrompt } from './send-prompt';
import { signIn } from './signed-in-window';

let closeDisplay: () => void;
let github: GitHub;
let cloud: TestCloud;
let application: TestApplication;

beforeAll(async () => {
  // Opened first, because the application is given its DISPLAY, and closed last, after the
  // application is gone.
  closeDisplay = await openDisplay();
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  github = await GitHub.start();
  cloud = await TestCloud.start();
  const display = { DISPLAY: process.env.DISPLAY ?? '' };
  application = await TestApplication.start(cloud.address, { ...github.settings, ...display });
  const { home } = application;
  await github.signIn(home, undefined, join(home, 'config'));
  // Appended, so that settings already in the file are kept. The commit made by hand below needs
  // this identity.
  await appendFile(join(home, '.gitconfig'), '[user]\n\tname = Ada\n\temail = ada@example.com\n');
});
afterAll(async () => {
  await application.remove();
  await cloud.stop();
  await github.stop();
  vi.unstubAllEnvs();
  closeDisplay();
});

it.runIf(isGhInstalled)(
  "an agent's work in a new project is synced to GitHub and merged there",
  async () => {
    onTestFailed(() => console.log(application.output));
    const page = await signIn(application, cloud);
    await page.getByRole('button', { name: 'Create new Project' }).first().click(WAIT);
    await page.getByRole('dialog').getByRole('textbox').fill('My App');
    await page.getByRole('radio', { name: 'Your GitHub' }).click(WAIT);
    await page.getByText('Your code is pushed to GitHub when you press Sync GitHub.').waitFor();
    await page.getByRole('button', { name: 'Create Project' }).click(WAIT);
    await page.getByRole('heading', { name: 'What you want to build on My App' }).waitFor(WAIT);
    await eventually(async () => expect([...github.repositories.keys()]).toEqual(['ada/my_app']));
    await page.getByRole('dialog').waitFor({ state: 'hidden', ...WAIT });

    await sendPrompt(page, 'write notes.txt: Good day');
    await page.getByText(/^Worked for/).waitFor(WAIT);
    await page.getByRole('button', { name: 'Sync GitHub', disabled: false }).click(WAIT);
    await page.getByText(/^Synced to GitHub/).waitFor(WAIT);
    await eventually(async () => {
      // Doesn't assume a branch name: it lists the refs and reads the file from the last one, such
      // as `refs/heads/main:notes.txt`. While there are no refs yet, reading fails and is tried
      // again.
      const branches = await github.read('ada/my_app', 'for-each-ref', '--format=%(refname)');
      const texts = branches.split('\n').map((branch) => `${branch}:notes.txt`);
      expect(await github.read('ada/my_app', 'show', texts.at(-1) ?? '')).toBe('Good day');
    });

    const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click(WAIT);
    await sendPrompt(page, 'write more.txt: Good night');
    // Counts from zero, so this is the second answer. The first one is still on the page and would
    // end the wait immediately.
    await page
      .getByText(/^Worked for/)
      .nth(1)
      .waitFor(WAIT);
    await press('Open side panel');
    await press(/^Changes /);
    const folder = join(application.home, 'vostrel-projects/my_app');
    // Simulates a commit that the user makes in a terminal. It is empty, because the test only
    // needs main to be one commit ahead of GitHub. HOME leads git to the identity written during
    // the setup.
    await runGit(['commit', '-q', '--allow-empty', '-m', 'Mine'], folder, {
      env: { ...process.env, HOME: application.home },
    });
    await page.getByText('Your branch main has a commit not yet pushed to GitHub').waitFor(WAIT);
    await press('Push main first');
    await page.getByText('Pushed main.').waitFor(WAIT);
    await press('Create pull request');
    await page.getByRole('button', { name: 'Squash and merge' }).waitFor(WAIT);
    await press('Squash and merge');
    await press('Confirm squash and merge');
    await page.getByText('Merged PR #1.').waitFor(WAIT);
    expect(await github.read('ada/my_app', 'show', 'main:more.txt')).toBe('Good night');
    // The merged file also has to reach the project's folder on this computer. It ends with a line
    // break here, which the text returned by github.read doesn't have.
    expect(await readFile(join(application.home, 'vostrel-projects/my_app/more.txt'), 'utf8')).toBe(
      'Good night\n',
    );
  },
);
