/*
 * Follows one file through the window's bridge while the account's access to its project changes.
 * Access is refused before the window signs in, granted afterwards, and refused again once the
 * project is deleted from the cloud and disconnected. In between, the file is read, watched and
 * opened. Each test has its own cloud, which must start first because the application needs its
 * address.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { bindProject, callBridge, createCloudClient, signIn } from './signed-in-window';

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

it("the window can only access files of the account's own projects", async () => {
  const project = join(application.home, 'shop');
  const file = join(project, 'readme.md');
  await mkdir(project);
  await writeFile(file, 'A shop');
  execFileSync('git', ['init', '-q', project]);

  const page = await application.page();
  // Waits for the page. Before that, the window is empty, and a call would be lost.
  await page.getByRole('button', { name: 'Continue with GitHub' }).waitFor(WAIT);
  const ask = await createCloudClient(cloud);
  // Registers the project through a separate cloud client while the window is still signed out.
  // The refusal below thus shows that registration alone gives the window no access.
  const { id } = await bindProject(page, ask, project);
  const outside = 'File is outside the registered project roots';
  expect(await callBridge(page, 'statProjectFile', file)).toMatchObject({ error: outside });

  await signIn(application, cloud);
  // Repeated, since access may begin only some time after signing in. The size is 6 because `A
  // shop` has six bytes.
  await vi.waitFor(async () => {
    expect(await callBridge(page, 'statProjectFile', file)).toMatchObject({
      success: true,
      size: 6,
    });
  }, WAIT);
  const text = `DesktopBridge.readProjectFileBytes(${JSON.stringify(file)}).then(({ data }) =>
    new TextDecoder().decode(data))`;
  expect(await page.evaluate(text)).toBe('A shop');

  // Both watchers write to one list. An event without a path is noted as `file`, so a change gives
  // `change file` from one and `change readme.md` from the other. Both must be watching before the
  // file is written. The final `then` keeps their results from being passed out of the page.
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

  expect(await callBridge(page, 'openProjectFileDefault', file)).toEqual({ success: true });
  expect(await application.openedAddress()).toBe(file);

  await ask('DELETE', `/projects/${id}`);
  // Repeats the call, because disconnecting the project fails while the agent runtime is still starting.
  await eventually(async () =>
    expect(await callBridge(page, 'disconnectProject', id)).toEqual({ success: true }),
  );
  // The member's name is the assertion's message, so a failure tells which call still had access.
  for (const member of ['statProjectFile', 'readProjectFileBytes', 'openProjectFileDefault']) {
    expect(await callBridge(page, member, file), member).toMatchObject({ error: outside });
  }
  // The watch calls reject instead of returning an `error`, so they are evaluated directly.
  await expect(page.evaluate(`DesktopBridge.watchFile(${JSON.stringify(file)})`)).rejects.toThrow(
    'outside registered project roots',
  );
  await expect(
    page.evaluate(`DesktopBridge.watchProject(${JSON.stringify(project)})`),
  ).rejects.toThrow('Project path is not registered');
});
