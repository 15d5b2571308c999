/*
 * Tests the publishing tool against a local publishing service that really builds and starts small
 * apps. The `publish` helper plays the desktop application: its callback commits the files and
 * starts a deployment, and the tool then polls the service through `requests` for the outcome. All
 * tests share one service, so each opens a project with its own name.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import {
  createTestServerFiles,
  startTestPublishingService,
} from '../../cloud/deployments/deployment-fixture';
import { CloudRequests } from '../cloud/cloud-requests';
import type { Credentials } from '../credentials';
import type { AgentTool, ToolCallContext } from './agent-tool';
import { createPublishTool, PUBLISH_TOOL } from './publish-tool';

type Publishing = Awaited<ReturnType<typeof startTestPublishingService>>;

let publishing: Publishing;
let requests: CloudRequests;
beforeAll(async () => {
  publishing = await startTestPublishingService({ checksPages: true });
  const { token } = publishing.host;
  requests = new CloudRequests(
    { current: { version: 1, accessToken: token } } as Credentials,
    () => {},
  );
  requests.baseUrl = publishing.service.address;
});
afterAll(() => publishing.close());

/**
 * Accepts the name of a new project, or an open project for publishing another version. The
 * default signal has no sources and so never aborts.
 */
async function publish(
  place: string | Awaited<ReturnType<Publishing['open']>>,
  files: Record<string, string>,
  signal = AbortSignal.any([]),
  notice = '',
) {
  const project = typeof place === 'string' ? await publishing.open(place) : place;
  const announced: string[] = [];
  // Filled in when the tool calls the desktop callback, so `run` is a function that reads it
  // later.
  let runId = '';
  const tool = createPublishTool(
    { name: PUBLISH_TOOL } as AgentTool,
    project.id,
    requests,
    async () => {
      const { id, status } = await project.publish(project.commit(files));
      runId = id;
      const result = { success: true, deploymentId: id, status, notice };
      return ToolResult.fromPartial({
        outcome: { $case: 'publishCurrentWorkspace', publishCurrentWorkspace: result },
      });
    },
  );
  const use = { signal, progress() {}, announce: (text: string) => announced.push(text) };
  const answer = tool.run({}, use as unknown as ToolCallContext);
  // The pending answer is wrapped in an object, because an async function that returned the
  // promise itself would wait for it. A test can thus act while publishing is in progress.
  return { answer, announced, project, run: () => ({ id: runId }) };
}

it('an agent that publishes an app receives the app’s address, or the reason why publishing failed', async () => {
  const shop = await publish('Shop', createTestServerFiles('Hello'));
  const { text } = await shop.answer;
  const [address = ''] = /http:\S+localhost:\d+/.exec(text) ?? [];
  expect(text).toBe(`The app is published at ${address}.`);
  expect(address).toContain('//shop.localhost');
  expect(shop.announced).toEqual(['publishing']);

  const behind = 'Your project folder was not updated.';
  // The linked stylesheet doesn't exist, so the app goes live with a problem to report. The
  // desktop's notice must follow as a paragraph of its own.
  const unstyled = { 'index.html': 'x <link rel="stylesheet" href="a.css">' };
  const page = await publish('Page', unstyled, undefined, behind);
  expect((await page.answer).text).toMatch(
    /^The app is published at .* can’t load \/a\.css\..*\n\nYour project folder/s,
  );

  // The build prints a line and fails with code 3, which shows that the end of the log reaches the
  // agent.
  const scripts = { build: 'echo The cart is missing; exit 3', start: 'true' };
  const broken = await publish('Broken', { 'package.json': JSON.stringify({ scripts }) });
  expect(await broken.answer).toMatchObject({
    failed: true,
    text: expect.stringMatching(/^Publishing failed \(building\): .*The cart is missing/s),
  });

  const asking = await publish('Asking', {
    ...createTestServerFiles('Hello'),
    '.env.example': 'MAIL_KEY=\n',
  });
  expect((await asking.answer).text).toContain('only the user has: MAIL_KEY.');
});

it('an agent that publishes a new version is told which files of the previous version are missing from the new one', async () => {
  // The server creates a file in its code folder when it starts. The tool asks for such files
  // before it publishes, so the first answer can't mention `guests.db`, but the second does.
  const server = `require('node:fs').writeFileSync('guests.db', '');\n`;
  const files = createTestServerFiles('Hello');
  const book = { ...files, 'server.js': server + files['server.js'] };
  const first = await publish('Book', book);
  expect((await first.answer).text).not.toContain('guests.db');
  const second = await publish(first.project, book);
  expect((await second.answer).text).toMatch(
    /saved these files .*: guests\.db\. .*can’t use them.* DATA_DIR/,
  );
});

it('publishing an app continues if the agent’s turn is stopped', async () => {
  const controller = new AbortController();
  // The build loops until this file exists, so publishing can't end before the test aborts the
  // turn.
  const gate = join(publishing.service.dataFolder, 'gate');
  const build = `until [ -e '${gate}' ]; do sleep 0.05; done`;
  const slow = {
    ...createTestServerFiles('Hello'),
    'package.json': JSON.stringify({ scripts: { build, start: 'node server.js' } }),
  };
  const shop = await publish('Slow', slow, controller.signal);
  // The announcement comes after the desktop callback has returned, so the deployment exists and
  // its ID is known.
  await expect.poll(() => shop.announced.length).toBe(1);
  controller.abort();
  await expect(shop.answer).rejects.toMatchObject({ name: 'AbortError' });
  // Only the agent's wait was aborted. Once the gate opens, the build ends and the version must
  // still go live.
  await writeFile(gate, '');
  expect((await shop.project.until(shop.run(), 'live')).deployed).toBe(true);
});
