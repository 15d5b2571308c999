/*
 * Creates a project from each of two starters through the application's own call, then checks with
 * Git and the file system that the folder holds a committed, unmodified copy on the branch `main`.
 * Each test starts its own application, so the projects folder is empty at first.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { runGit } from '../base/node/git/run-git-fixture';
import { eventually } from './eventually';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;

beforeEach(async () => {
  working = await WorkingApplication.start();
});
afterEach(() => working.stop());

const create = (name: string, starter: string) =>
  working.call('session.createProjectFolder', name, starter);

it('a new project begins with the files of a starter', async () => {
  const projects = join(working.application.home, 'vostrel-projects');
  for (const starter of ['nextjs', 'vite-fastapi']) {
    const folder = join(projects, starter);
    expect(await create(starter, starter)).toEqual({ success: true, path: folder });
    // Must come before the status check, which would list uncommitted files until this commit
    // exists.
    await eventually(async () =>
      expect(await runGit(['log', '--format=%s'], folder)).toBe('Initialize project starter'),
    );
    expect(await runGit(['status', '--porcelain', '--branch'], folder)).toBe('## main');
    expect(await readdir(folder)).toContain('package.json');
  }
  expect(await readdir(projects)).toEqual(['nextjs', 'vite-fastapi']);
});
