/*
 * Checks the rules for collaborators as tables of examples. The first tests look up an action and
 * a kind of folder directly. The file tests go one step further: the path is first classified as
 * an ordinary or a secret read, and the file counts as hidden unless that read is allowed in the
 * folder.
 */
import { describe, expect, it } from 'vitest';
import {
  type ChatFolderKind,
  type CollaboratorAction,
  getCollaboratorPermission,
  getPermissionMode,
  isHiddenFromCollaborator,
} from './collaborator-permissions';

describe('a collaborator', () => {
  it.each<[CollaboratorAction, ChatFolderKind, string]>([
    ['read', 'chat_worktree', 'allow'],
    ['read', 'project_folder', 'allow'],
    ['read', 'none', 'refuse'],
    ['record', 'guest_worktree', 'allow'],
    ['record', 'project_folder', 'refuse'],
    ['change_checkout', 'chat_worktree', 'ask'],
    ['change_checkout', 'project_folder', 'refuse'],
    ['find_place', 'none', 'allow'],
    ['make_place', 'project_folder', 'refuse'],
    ['choose_place', 'project_folder', 'refuse'],
    ['other', 'chat_worktree', 'ask'],
  ])('who requests "%s" in "%s" gets the answer "%s"', (deed, place, ruling) => {
    expect(getCollaboratorPermission(deed, place)).toBe(ruling);
  });

  it("can't do anything in folders that don't belong to the chat", () => {
    const deeds: CollaboratorAction[] = [
      'read',
      'read_secret',
      'record',
      'change_checkout',
      'find_place',
    ];
    // Together with the five above, these are all eight actions. A new action must be added here
    // by hand, since the compiler doesn't notice a gap.
    for (const deed of [...deeds, 'make_place', 'choose_place', 'other'] as const) {
      expect(getCollaboratorPermission(deed, 'elsewhere')).toBe('refuse');
    }
  });

  // The same `.env` is visible in a guest worktree, where even secret reads are allowed. `.GIT` is
  // found because paths are compared in lower case, and `.gitignore` stays visible because only a
  // whole path segment named `.git` counts. `API-Tokens.txt` matches by name and extension, while
  // `tokens.css` has an extension that isn't listed.
  it.each<[string, ChatFolderKind, boolean]>([
    ['src/app.ts', 'project_folder', false],
    ['.env', 'project_folder', true],
    ['.env', 'chat_worktree', true],
    ['.env', 'guest_worktree', false],
    ['.git/config', 'project_folder', true],
    ['packages/a/.GIT/hooks/pre-commit', 'chat_worktree', true],
    ['.gitignore', 'project_folder', false],
    ['.envrc', 'project_folder', true],
    ['.dev.vars.production', 'project_folder', true],
    ['config/prod.env', 'chat_worktree', true],
    ['secrets.txt', 'project_folder', true],
    ['notes/API-Tokens.txt', 'project_folder', true],
    ['SECRETS.JSON', 'project_folder', true],
    ['.env.example', 'project_folder', false],
    ['src/environment.ts', 'project_folder', false],
    ['styles/tokens.css', 'project_folder', false],
  ])('has the file %s hidden in "%s": %s', (path, place, isHidden) => {
    expect(isHiddenFromCollaborator(path, place)).toBe(isHidden);
  });

  // Installed packages are exempt from the rule for ignored files, but not from the rules for
  // names, so `.env` inside `node_modules` stays hidden.
  it.each<[string, ChatFolderKind, boolean]>([
    ['notes.txt', 'project_folder', true],
    ['notes.txt', 'guest_worktree', false],
    ['node_modules/next/dist/docs/index.md', 'project_folder', false],
    ['packages/a/node_modules/b/.env', 'project_folder', true],
  ])('has the ignored file %s hidden in "%s": %s', (path, place, isHidden) => {
    expect(isHiddenFromCollaborator(path, place, true)).toBe(isHidden);
  });

  it('always needs permission, even if the host has chosen full access', () => {
    expect(getPermissionMode(true, 'full_access')).toBe('ask_first');
    expect(getPermissionMode(false, 'full_access')).toBe('full_access');
  });
});
