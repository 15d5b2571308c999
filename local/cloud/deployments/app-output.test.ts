/*
 * Follows one published app through a crash, a new start and a restart of the service, and checks
 * that its log keeps the output of each stage but not the secret value.
 */
import { afterAll, expect, it } from 'vitest';
import { eventually } from '../../../tests/eventually';
import { requestLikeBrowser, startTestPublishingService } from './deployment-fixture';

const { service, host, open, close } = await startTestPublishingService();
afterAll(close);

it('the log of a live app continues after a crash and a restart of the service, without secrets', async () => {
  const shop = await open('Crashing');
  const commit = shop.commit({
    '.env.example': 'KEY=\n',
    'package.json': '{"scripts":{"start":"node server.js"}}',
    'server.js': `console.log('begins');
      require('node:http').createServer((request, answer) => {
        answer.end('open');
        if (request.url === '/crash') throw new Error('no date for ' + process.env.KEY);
      }).listen(process.env.PORT, process.env.HOST);`,
  });
  const run = await shop.publish(commit);
  await eventually(async () => expect((await shop.list())[0]?.input_names).toEqual(['KEY']));
  const values = { KEY: 'sesame' };
  await host.json('POST', `/deployments/${run.id}/environment-input`, { values });
  const url = String((await shop.until(run, 'live')).cloud_run_uri);

  // The app answers before it throws, so this request may succeed or break off, and either is
  // fine.
  await requestLikeBrowser(`${url}/crash`).catch(() => {});
  const crash =
    /^begins\n[\s\S]*no date for \[REDACTED\]\n[\s\S]*The app ended with exit code 1\.\n/m;
  const log = async () => String((await shop.list())[0]?.runner_output);
  await eventually(async () => expect(await log()).toMatch(crash));
  // A request starts the ended app at once, without waiting for the pause before the automatic
  // attempt.
  expect((await requestLikeBrowser(url)).text).toBe('open');
  await eventually(async () =>
    expect(await log()).toMatch(/Starting the app\.\n\$ node server\.js\nbegins\n$/),
  );
  await service.restart();
  // The restarted service has no log in memory, so this text has been read back from the file.
  expect(await log()).toMatch(crash);
  expect(await log()).not.toContain('sesame');
});
