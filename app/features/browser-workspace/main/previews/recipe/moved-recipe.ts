import { join, relative, sep } from 'node:path';
import type { PreviewConfig } from '../../../contract/previews';

/** Returns the configuration for the same project in another folder. */
export function movedRecipe(config: PreviewConfig, from: string, to: string): PreviewConfig {
  // The separator at the end also replaces the path of the folder itself.
  const movePaths = (text: string) =>
    (text + sep)
      .split(from + sep)
      .join(to + sep)
      .slice(0, -1);
  return {
    ...config,
    cwd: join(to, relative(from, config.cwd)),
    command: movePaths(config.command),
    args: config.args.map(movePaths),
  };
}
