import { execFileSync } from 'node:child_process';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { WAIT } from './eventually';

let cloud: TestCloud;
let application: TestApplication;

beforeEach(async () => {
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address);
});
afterEach(async () => {
  await application.remove();
  await cloud.stop();
});

interface Answer {
  success: boolean;
  error?: string;
  [field: string]: unknown;
}

/** Calls the bridge as the window's own screens do. */
const call = (page: Page, member: string, ...args: unknown[]): Promise<Answer> =>
  page.evaluate(`DesktopBridge.${member}(...${JSON.stringify(args)})`);

/** Asks the cloud service as the same person would from elsewhere. */
async function createCloudClient() {
  const ask = async (
    method: string,
    path: string,
    body?: object,
    token = '',
  ): Promise<Record<string, string>> => {
    const response = await fetch(cloud.address + path, {
      method,
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: body && JSON.stringify(body),
    });
    expect(response.ok, `${path}: ${response.status}`).toBe(true);
    return response.status === 204 ? {} : ((await response.json()) as Record<string, string>);
  };
  const { access_token } = await ask('POST', '/auth/dev-login', { profile: 'host' });
  return (method: string, path: string, body?: object) => ask(method, path, body, access_token);
}

it("serves the files of the account's projects, for as long as they are the account's", async () => {
  const project = join(application.home, 'shop');
  const file = join(project, 'readme.md');
  await mkdir(project);
  await writeFile(file, 'A shop');
  execFileSync('git', ['init', '-q', project]);

  const page = await application.page();
  const { device_id } = await call(page, 'getDeviceIdentity');
  const ask = await createCloudClient();
  const { id } = await ask('POST', '/projects', {
    name: 'Shop',
    checkout: {
      device_id,
      local_path: project,
      realpath_key: project,
      git_remote_fingerprint: 'none',
      git_root_fingerprint: 'none',
      checkout_kind: 'primary',
    },
  });
  const outside = 'File is outside the registered project roots';
  expect(await call(page, 'statProjectFile', file)).toMatchObject({ error: outside });

  await page.getByRole('button', { name: 'Continue with GitHub' }).click();
  await cloud.signInAt(await application.openedAddress(), 'host');
  await vi.waitFor(async () => {
    expect(await call(page, 'statProjectFile', file)).toMatchObject({ success: true, size: 6 });
  }, WAIT);
  const text = `DesktopBridge.readProjectFileBytes(${JSON.stringify(file)}).then(({ data }) =>
    new TextDecoder().decode(data))`;
  expect(await page.evaluate(text)).toBe('A shop');

  await page.evaluate(`globalThis.heard = [];
    const hear = (event) => heard.push(event.kind + ' ' + (event.path ?? 'file'));
    Promise.all([
      DesktopBridge.watchFile(${JSON.stringify(file)}, hear),
      DesktopBridge.watchProject(${JSON.stringify(project)}, hear),
    ]).then(() => {})`);
  await writeFile(file, 'A larger shop');
  for (const news of ['change file', 'change readme.md']) {
    await vi.waitFor(async () => expect(await page.evaluate('heard')).toContain(news), WAIT);
  }

  expect(await call(page, 'openProjectFileDefault', file)).toEqual({ success: true });
  const opened = await application.openedAddress();
  expect(basename(opened)).toBe('readme.md');
  expect(await readFile(opened, 'utf8')).toBe('A larger shop');

  await ask('DELETE', `/projects/${id}`);
  expect(await call(page, 'disconnectProject', id)).toEqual({ success: true });
  for (const member of ['statProjectFile', 'readProjectFileBytes', 'openProjectFileDefault']) {
    expect(await call(page, member, file), member).toMatchObject({ error: outside });
  }
  await expect(page.evaluate(`DesktopBridge.watchFile(${JSON.stringify(file)})`)).rejects.toThrow(
    'outside registered project roots',
  );
  await expect(
    page.evaluate(`DesktopBridge.watchProject(${JSON.stringify(project)})`),
  ).rejects.toThrow('Project path is not registered');
}, 120_000);
