import { expect, it } from 'vitest';
import type { Project } from '../../services/cloud/projects/project';
import { findProjectsWithQuestions } from './find-projects-with-questions';

it.each([
  ['/home/ada/shop', ['shop']],
  ['/home/ada/shop/web', ['shop']],
  ['/home/ada/shop-vostrel-worktrees/totals', ['shop']],
  ['/home/ada/shop-two', []],
  ['', []],
])('an agent’s question from the folder "%s" belongs to these projects: %j', (projectPath, ids) => {
  const projects = [{ id: 'shop', path: '/home/ada/shop' }, { id: 'elsewhere' }] as Project[];
  expect([...findProjectsWithQuestions(projects, [{ projectPath }])]).toEqual(ids);
});
