import { relative } from 'node:path';
import { formatLaunchCommand } from '../../../../../../base/common/quote-for-shell';
import type { BrowserWorkspaceRecord } from '../../browser-workspace-types';
import { adaptPreviewConfigToFolder } from './move-config-to-folder';

/**
 * Returns the command that a preview runs, as text for users, or an empty string without a configuration. Paths in the
 * project are relative, so that the text stays the same when the chat moves to a folder of its own.
 */
export function formatPreviewCommand({
  previewConfig,
  canonicalProjectPath,
}: Pick<BrowserWorkspaceRecord, 'previewConfig' | 'canonicalProjectPath'>): string {
  if (!previewConfig) return '';
  const { cwd, env = {}, shell } = previewConfig;
  const folder = relative(canonicalProjectPath ?? cwd, cwd);
  if (shell?.enabled) {
    const isPlain = !folder && Object.keys(env).length === 0;
    return isPlain ? shell.command : formatLaunchCommand(['sh', '-c', shell.command], env, folder);
  }
  const { command, args } = adaptPreviewConfigToFolder(previewConfig, cwd, '.');
  return formatLaunchCommand([command, ...args], env, folder);
}
