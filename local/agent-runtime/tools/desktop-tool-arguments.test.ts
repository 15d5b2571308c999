/*
 * Checks how an agent's arguments are converted for the desktop by decoding them with the
 * generated protocol code. A misspelled enum name or property therefore shows up as a wrong
 * decoded value, which a comparison of the converted object alone would not reveal. Each case
 * lists only the properties that matter to it.
 */
import { expect, it } from 'vitest';
import { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import {
  BrowserLocatorKind,
  BrowserMouseButton,
  BrowserPressKey,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { convertAgentArgumentsForDesktopTool } from './desktop-tool-arguments';

/**
 * The chat's folder differs from the project, so the cases can show that paths in the project are
 * moved to the chat's folder.
 */
const USE = { chatId: 'c1', folder: '/worktrees/one', project: '/project' };

/** Returns the converted arguments of a call, as the desktop receives them. */
function received(name: string, input: Record<string, unknown>) {
  // The round trip through JSON drops properties that are undefined, such as `site`, which this
  // context doesn't have.
  const args = JSON.parse(JSON.stringify(convertAgentArgumentsForDesktopTool(name, input, USE)));
  return ToolRequest.fromJSON({ toolCallId: 't1', [name]: args }).params;
}

// `/project/web` becomes `/worktrees/one/web`, but `/usr/bin/npm` stays, because it is outside the
// project. A relative command with a slash starts from `cwd`, not from the chat's folder: `./web`
// and `node_modules/.bin/vite` give `/worktrees/one/web/node_modules/.bin/vite`. A bare name such
// as `node` is looked up in the search path, so its expected folder is left open. The conversation
// ID `another` is replaced by the chat's own ID.
it.each([
  [
    'browser_click',
    { locator_kind: 'test_id', locator_value: 'save', conversation_id: 'another' },
    {
      browserClick: {
        conversationId: 'c1',
        button: BrowserMouseButton.BROWSER_MOUSE_BUTTON_LEFT,
        locator: {
          kind: BrowserLocatorKind.BROWSER_LOCATOR_KIND_TEST_ID,
          value: 'save',
          exact: true,
          index: undefined,
        },
      },
    },
  ],
  [
    'browser_press',
    { key: 'PageDown', locator_kind: 'css', locator_value: 'p', exact: false, index: 0 },
    {
      browserPress: {
        key: BrowserPressKey.BROWSER_PRESS_KEY_PAGE_DOWN,
        locator: { exact: false, index: 0 },
      },
    },
  ],
  ['browser_open', { url: 'http://localhost' }, { browserOpen: { focus: true } }],
  ['browser_open', { focus: false }, { browserOpen: { focus: false } }],
  [
    'preview_configure',
    { cwd: '/project/web', command: '/project/node_modules/.bin/vite', expected_url: 'x' },
    {
      previewConfigure: {
        cwd: '/worktrees/one/web',
        command: '/worktrees/one/node_modules/.bin/vite',
      },
    },
  ],
  [
    'preview_configure',
    { cwd: '/worktrees/one', command: '/usr/bin/npm' },
    { previewConfigure: { cwd: '/worktrees/one', command: '/usr/bin/npm' } },
  ],
  [
    'preview_configure',
    { command: 'node', args: ['server.js'] },
    { previewConfigure: { cwd: '/worktrees/one', command: expect.stringMatching(/^\/.*\/node$/) } },
  ],
  [
    'preview_configure',
    { cwd: './web', command: 'node_modules/.bin/vite' },
    {
      previewConfigure: {
        cwd: '/worktrees/one/web',
        command: '/worktrees/one/web/node_modules/.bin/vite',
      },
    },
  ],
  [
    'request_env_values',
    { env_file_path: '/project/.env', vars: [{ name: 'KEY' }, { name: 'PORT', secret: false }] },
    {
      requestEnvValues: {
        envFilePath: '/worktrees/one/.env',
        vars: [
          { name: 'KEY', secret: true },
          { name: 'PORT', secret: false },
        ],
      },
    },
  ],
  ['preview_run', { restart: true }, { previewRun: { restart: true, conversationId: 'c1' } }],
])('converts the arguments of %s for the desktop: %j', (name, input, expected) => {
  expect(received(name, input)).toMatchObject(expected);
});

// The command has no slash, so the whole text “npm run dev” is looked up as the name of one
// program, which isn't found.
it('if the command of a preview contains arguments, the error says to put them into “args”', () => {
  expect(() => received('preview_configure', { command: 'npm run dev' })).toThrow(
    'Arguments belong in “args”',
  );
});
