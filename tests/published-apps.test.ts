import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import {
  createPublishableTestProject,
  createTestServerFiles,
  requestLikeBrowser,
} from '../local/cloud/deployments/deployment-fixture';
import { getPortsOfProcessTree } from '../local/cloud/deployments/process-tree-ports';
import type { TestCaller } from '../local/cloud/test-service';
import { TestCloud } from './application-fixture';
import { eventually } from './eventually';
import { isAlive } from './find-processes';
import { canRunAsOtherUser, requestAsOtherUser } from './requests-as-other-user';
import { createCloudClient } from './signed-in-window';

it('killing the cloud service ends all programs of published apps, and unfinished deployments continue afterwards', async () => {
  const cloud = await TestCloud.start();
  let ask = await createCloudClient(cloud);
  const owner = { json: (...request: Parameters<typeof ask>) => ask(...request) };
  const shop = await createPublishableTestProject(owner as unknown as TestCaller, 'Shop');
  try {
    const { cloud_run_uri } = await shop.until(
      await shop.publish(shop.commit(createTestServerFiles('open'))),
      'live',
    );
    const url = String(cloud_run_uri);
    const app = Number((await requestLikeBrowser(url)).text.split(' ')[1]);
    // Finds the app's own port, to test requests that go directly to the app instead of through the cloud service. The
    // app must refuse such requests from other users of this computer. Otherwise, these users could read private files.
    const [port] = await getPortsOfProcessTree(app);
    if (canRunAsOtherUser)
      expect(await requestAsOtherUser(`http://127.0.0.1:${port}/`)).toBe('ECONNRESET');

    const second = join(shop.folder, '.git/second');
    const build = [
      `echo pid $$; if mkdir ${shop.folder}/.git/first; then sleep 1000 & sleep 1000; fi`,
      `until test -e ${second}; do sleep 0.1; done`,
    ].join('; ');
    const files = createTestServerFiles('new');
    const scripts = { build, start: 'node server.js' };
    const run = await shop.publish(
      shop.commit({ ...files, 'package.json': JSON.stringify({ scripts }) }),
    );
    const building = await eventually(async () => {
      const { runner_output } = await shop.until(run, 'queued', 'preparing', 'building');
      const [, pid] = /^pid (\d+)/m.exec(runner_output ?? '') ?? [];
      expect(pid).toBeDefined();
      return Number(pid);
    });
    expect([app, building].map(isAlive)).toEqual([true, true]);

    await cloud.interrupt();
    await eventually(() => expect([app, building].map(isAlive)).toEqual([false, false]));
    await cloud.resume();
    ask = await createCloudClient(cloud);
    expect((await requestLikeBrowser(url)).text).toContain('open');
    await writeFile(second, '');
    await shop.until(run, 'live');
    expect((await requestLikeBrowser(url)).text).toContain('new');
  } finally {
    await cloud.stop();
    shop.remove();
  }
});
