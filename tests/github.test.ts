/*
 * Connects the GitHub App in a running application against a simulated GitHub and checks that its
 * token stays inside. Setup starts GitHub before the cloud and the application, because both
 * receive its settings, and the page opens last. Teardown stops them in the opposite order.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFailed, vi } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually } from './eventually';
import { GitHub, hasGh, type User } from './github/github';
import { callBridge, signIn } from './signed-in-window';

let github: GitHub;
let cloud: TestCloud;
let application: TestApplication;
let page: Page;

beforeAll(async () => {
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  github = await GitHub.start();
  cloud = await TestCloud.start(github.settings);
  application = await TestApplication.start(cloud.address, github.settings);
  await github.signIn(application.home, undefined, join(application.home, 'config'));
  page = await signIn(application, cloud);
});
afterAll(async () => {
  await application.remove();
  await cloud.stop();
  await github.stop();
  vi.unstubAllEnvs();
});

const connection = (member: string, ...args: unknown[]) =>
  callBridge(page, `githubIntegration.${member}`, ...args);

it.runIf(hasGh)('connects the GitHub App by a code, and keeps its tokens to itself', async () => {
  onTestFailed(() => console.log(application.output));
  await eventually(async () => {
    expect(await connection('status')).toMatchObject({ status: { selected: 'cli' } });
  });
  await page.evaluate(`DesktopBridge.githubIntegration.onDeviceApproval((approval) => {
    window.approval = approval;
  })`);
  // This isn't awaited yet, because the call waits for the approval that is given below. Awaiting
  // it here would leave nobody to enter the code.
  const connected = connection('connect');
  expect(await application.openedAddress()).toBe('https://github.com/login/device');
  const { userCode } = (await page.evaluate('window.approval')) as { userCode: string };
  github.devices.set(userCode, github.users[0] as User);
  expect(await connected).toMatchObject({
    success: true,
    status: { selected: 'app', app: { login: 'ada' }, cli: { login: 'ada' } },
  });

  const tokens = [...github.tokens].filter(([, { isApps }]) => isApps).map(([token]) => token);
  expect(tokens).toHaveLength(1);
  // The template turns the array into text, which for a single element is the token itself. With
  // two tokens it would be "a,b" and match nothing, so the length is checked first.
  const files = [...(await application.files())].filter(([, text]) => text.includes(`${tokens}`));
  expect(files.map(([path]) => path)).toEqual([]);
  expect(application.output).not.toContain(`${tokens}`);

  expect(await connection('disconnect')).toMatchObject({ status: { selected: 'cli' } });
});
