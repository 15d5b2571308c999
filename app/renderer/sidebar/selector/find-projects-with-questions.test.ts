/*
 * Checks which agent folders count as part of a project: the folder itself, its subfolders and its
 * worktrees, but not a neighbour whose name merely starts the same.
 */
import { expect, it } from 'vitest';
import type { Project } from '../../services/cloud/projects/project';
import { findProjectsWithQuestions } from './find-projects-with-questions';

it.each([
  ['/home/ada/shop', ['shop']],
  ['/home/ada/shop/web', ['shop']],
  ['/home/ada/shop-vostrel-worktrees/totals', ['shop']],
  ['/home/ada/shop-two', []],
  ['', []],
])(
  'the project list marks projects in which an agent waits for an answer (agent’s folder: "%s", marked projects: %j)',
  (projectPath, ids) => {
    // The second project has no `path`, so it must never be marked.
    const projects = [{ id: 'shop', path: '/home/ada/shop' }, { id: 'elsewhere' }] as Project[];
    expect([...findProjectsWithQuestions(projects, [{ projectPath }])]).toEqual(ids);
  },
);
