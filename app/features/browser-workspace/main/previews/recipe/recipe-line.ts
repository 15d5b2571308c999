import { relative } from 'node:path';
import { formatLaunchCommand } from '../../../../../../base/common/quote-for-shell';
import type { BrowserWorkspaceRecord } from '../../browser-workspace-types';
import { movedRecipe } from './moved-recipe';

/**
 * What a preview would run, for people to read; empty while nothing is known of that. It stays the same
 * when the chat gets a folder of its own.
 */
export function recipeLine({
  previewConfig: recipe,
  canonicalProjectPath: root,
}: Pick<BrowserWorkspaceRecord, 'previewConfig' | 'canonicalProjectPath'>): string {
  if (!recipe) return '';
  const { cwd, env = {}, shell } = recipe;
  const folder = relative(root ?? cwd, cwd);
  if (shell?.enabled) {
    const isPlain = !folder && Object.keys(env).length === 0;
    return isPlain ? shell.command : formatLaunchCommand(['sh', '-c', shell.command], env, folder);
  }
  const { command, args } = movedRecipe(recipe, cwd, '.');
  return formatLaunchCommand([command, ...args], env, folder);
}
