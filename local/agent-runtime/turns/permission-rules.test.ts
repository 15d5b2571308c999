/*
 * Checks the two decisions that settle whether a desktop tool call needs the user's permission:
 * the tool's name and capability give an access level, and the permission mode and that level give
 * yes or no. Neither function keeps state, so plain tables of arguments are enough.
 */
import { expect, it } from 'vitest';
import { getDesktopToolAccessLevel, needsPermission } from './permission-rules';

it.each([
  ['ask_first', 'look', false],
  ['ask_first', 'project', true],
  ['ask_first', 'anywhere', true],
  ['ask_first', 'asks_itself', false],
  ['project_access', 'project', false],
  ['project_access', 'anywhere', true],
  ['full_access', 'anywhere', false],
] as const)(
  'in the mode “%s”, a tool call that is classified as “%s” needs permission: %s',
  (mode, reach, asks) => {
    expect(needsPermission(mode, reach)).toBe(asks);
  },
);

it('reading web pages where the user is signed in requires permission if a collaborator sent the prompt, but not if the user sent it', () => {
  expect(needsPermission('ask_first', 'look_signed_in')).toBe(false);
  // The third argument says that the call is made for a collaborator. At this level it decides
  // alone, so even full access doesn't waive the question.
  expect(needsPermission('full_access', 'look_signed_in', true)).toBe(true);
});

// No input is passed, so browser_click reaches “anywhere” by its name alone, while browser_refresh
// without a url stays at “project”.
it.each([
  ['browser_snapshot', 'browser', 'look_signed_in'],
  ['browser_click', 'browser', 'anywhere'],
  ['browser_refresh', 'browser', 'project'],
  ['preview_status', 'preview', 'look_signed_in'],
  ['preview_run', 'preview', 'anywhere'],
  ['preview_stop', 'preview', 'project'],
  ['preview_configure', 'preview', 'anywhere'],
  ['google_drive_delete', 'google_drive', 'asks_itself'],
  ['publish_current_workspace', 'deployment', 'anywhere'],
  ['something_new', 'unheard-of', 'anywhere'],
] as const)(
  'a call of the tool %s with the capability “%s” requires the access level “%s”',
  (name, capability, reach) => {
    expect(getDesktopToolAccessLevel(name, capability)).toBe(reach);
  },
);
