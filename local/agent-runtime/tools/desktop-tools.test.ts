/*
 * Checks what DesktopTools shows in permission requests and what it returns to the model, without
 * a desktop. Tests that need results pass an event stream whose request function takes the next
 * prepared outcome and hands it to complete at once, so the outcomes must stand in the order of
 * the calls. A permission request for a browser tool uses up one outcome as well, because it first
 * asks which page is meant. What DesktopTools remembers from one call, such as a page description
 * or a snapshot, decides what later calls are expected to return.
 */
import { expect, it } from 'vitest';
import { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { EventStream } from '../event-stream';
import type { ToolCallContext } from './agent-tool';
import { findProgramInPath } from './command-environment';
import { DesktopTools } from './desktop-tools';

it('reading pages, changing pages and starting a preview need separate permanent permissions', async () => {
  // An empty event stream is enough, because the requests for preview_configure are built from the
  // arguments alone and ask the desktop nothing.
  const tools = new DesktopTools({} as EventStream);
  const define = (name: string, type: string) => ({ name, description: '', capability: { type } });
  tools.replace([
    ...['browser_click', 'browser_fill', 'browser_snapshot'].map((name) => define(name, 'browser')),
    {
      ...define('preview_configure', 'preview'),
      input_schema: { properties: { command: {}, args: {}, env: {}, cwd: {}, expected_url: {} } },
    },
  ]);
  const find = (name: string) => tools.tools.find((tool) => tool.name === name);
  const subjectOf = (name: string) => find(name)?.view({}).subject;
  // Equal subjects mean that one permanent permission covers both tools, so clicking and filling
  // share one while looking at a page needs another.
  expect(subjectOf('browser_fill')).toBe(subjectOf('browser_click'));
  expect(subjectOf('browser_snapshot')).not.toBe(subjectOf('browser_click'));

  const use = { folder: '/trees/shop', project: '/shop' } as ToolCallContext;
  const start = async (input: object) =>
    (await find('preview_configure')?.askFor?.({ command: 'npm', ...input }, use))?.view;
  const args = ['run', 'dev', '--', '--title=My shop'];
  // Only the argument with a space is quoted. The request shows npm as the agent wrote it, while
  // the subject has the result of findProgramInPath in its place.
  const command = "npm run dev -- '--title=My shop'";
  const subject = `preview ${findProgramInPath('npm')}${command.slice('npm'.length)}`;
  // All three name the top folder: the chat's own folder as "." or in full, or the project folder.
  // The relative path is then empty, so no "cd" appears.
  for (const cwd of ['.', '/shop', '/trees/shop']) {
    expect(await start({ args, cwd, expected_url: 'http://localhost:1' })).toEqual({
      command,
      subject,
    });
  }
  // The program's path is relative to web. The shown command keeps it as written, but the subject
  // gets "./" in front because the program lies inside the working folder.
  const vite = { command: 'node_modules/.bin/vite', cwd: 'web' };
  expect(await start(vite)).toEqual({
    command: 'cd web && node_modules/.bin/vite',
    subject: 'preview cd web && ./node_modules/.bin/vite',
  });
  expect(await start({ args: ['start'], cwd: 'web', env: { A: '1 2', B: '' } })).toMatchObject({
    command: "cd web && A='1 2' B= npm start",
  });
});

it('the model gets the description of a page again only if the page has changed', async () => {
  const state = {
    tabId: 't',
    projectId: 'p',
    projectPath: '/p',
    partition: 'persist:p',
    isOpen: true,
    currentUrl: 'http://localhost/',
    title: 'Shop',
    lastChangedAt: '2030-01-01',
  };
  const press = { $case: 'browserPress', browserPress: { success: true, pressed: true, state } };
  const click = {
    success: true,
    clicked: true,
    state: { ...state, title: 'Cart' },
    finalUrl: state.currentUrl,
  };
  const outcomes = [press, press, { $case: 'browserClick', browserClick: click }];
  // The answer arrives while request is still running. This works because call stores its resolve
  // function under the request ID before it sends the request.
  const request = ({ requestId }: { requestId: string }) =>
    tools.complete(requestId, ToolResult.fromPartial({ outcome: outcomes.shift() as never }));
  const tools = new DesktopTools({ request } as unknown as EventStream);
  tools.replace([{ name: 'browser_press', description: '' }]);
  // Without a conversationId, every call uses the same key, undefined, so the calls share one
  // record of sent descriptions.
  const use = { callId: 'c', signal: new AbortController().signal } as ToolCallContext;
  const read = async () => JSON.parse((await tools.tools[0]?.run({}, use))?.text ?? '');
  const page = { currentUrl: 'http://localhost/', title: 'Shop' };
  expect(await read()).toEqual({ success: true, pressed: true, page });
  expect(await read()).toEqual({ success: true, pressed: true });
  // The address is the same as before, so the new title alone makes the page appear again.
  expect(await read()).toEqual({ success: true, clicked: true, page: { ...page, title: 'Cart' } });
});

it('the permission request for clicking a button in a table on a web page says which table row contains the button', async () => {
  const button = { tag: 'button', description: 'Delete', locator_value: 'button' };
  const read = (elements: object[]) => ({
    $case: 'browserSnapshot',
    browserSnapshot: {
      state: { tabId: 't' },
      snapshotJson: JSON.stringify({
        url: 'http://a.test/x?1',
        title: '',
        visible_text: '',
        elements,
      }),
    },
  });
  const subjectOn = (site: string) => ({
    $case: 'browserSubject',
    browserSubject: { site, tabId: 't', pageUrl: `${site}/x` },
  });
  const subject = subjectOn('http://a.test');
  // The order is: snapshot, two questions on a.test, one question on bank.test, a snapshot without
  // a row, and a last question on a.test.
  const outcomes = [read([{ ...button, index: 1, row: 'Ann\nSmith' }]), subject, subject];
  outcomes.push(subjectOn('http://bank.test'));
  outcomes.push(read([{ ...button, index: 1 }]), subject);
  const request = ({ requestId }: { requestId: string }) =>
    tools.complete(requestId, ToolResult.fromPartial({ outcome: outcomes.shift() as never }));
  const tools = new DesktopTools({ request } as unknown as EventStream);
  const [look, click] = ['browser_snapshot', 'browser_click'];
  // The schema must name the locator arguments, because arguments that it lacks are removed before
  // the element is looked up.
  const input_schema = { properties: { locator_kind: {}, locator_value: {}, index: {} } };
  tools.replace(
    [look, click].map((name) => ({
      name,
      description: '',
      capability: { type: 'browser' },
      input_schema,
    })),
  );
  const use = { callId: 'c', signal: new AbortController().signal } as ToolCallContext;
  const ask = async (input: object) => (await tools.tools[1]?.askFor?.({ ...input }, use))?.details;
  await tools.tools[0]?.run({}, use);
  const locator = { locator_kind: 'playwright', locator_value: 'button >> nth=1' };
  expect(await ask(locator)).toEqual(['element: “Delete” of “Ann Smith”', 'on http://a.test']);
  // This locator doesn't match the recorded button, so only the line with the site remains.
  expect(await ask({ locator_kind: 'role', locator_value: 'button', index: 1 })).toHaveLength(1);
  expect(await ask(locator)).toEqual(['on http://bank.test']);
  // The new snapshot has the same button without a row, so the request no longer mentions Ann
  // Smith.
  await tools.tools[0]?.run({}, use);
  expect(await ask(locator)).toEqual(['on http://a.test']);
});

it('if a desktop tool fails, the user sees the reason, and the model also gets the details', async () => {
  const state = { phase: 'failed', logsTail: ['Port 4300 is taken.'] };
  const error = { code: 'preview_exited', message: 'The server ended.' };
  const outcome = { $case: 'previewRun', previewRun: { success: false, state, error } } as const;
  const request = ({ requestId }: { requestId: string }) =>
    tools.complete(requestId, ToolResult.fromPartial({ outcome }));
  const tools = new DesktopTools({ request } as unknown as EventStream);
  tools.replace([{ name: 'preview_run', description: '' }]);
  const use = { callId: 'c', signal: new AbortController().signal } as ToolCallContext;
  const answer = await tools.tools[0]?.run({}, use);
  // The reason joins the error message and the log line, while the error code appears only in the
  // check of the model's text.
  expect(answer).toMatchObject({
    failed: true,
    reason: 'The server ended.\nPort 4300 is taken.',
    text: expect.stringContaining('preview_exited'),
  });
});
