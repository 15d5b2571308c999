import { join, relative, sep } from 'node:path';
import type { PreviewConfig } from '../../../contract/previews';

/** Adapts a preview configuration to another folder of the same project. */
export function adaptPreviewConfigToFolder(
  config: PreviewConfig,
  fromFolder: string,
  toFolder: string,
): PreviewConfig {
  // The path separator prevents a match of "/shop" in "/shop-old".
  const movePaths = (text: string) =>
    (text + sep)
      .split(fromFolder + sep)
      .join(toFolder + sep)
      .slice(0, -1);
  return {
    ...config,
    cwd: join(toFolder, relative(fromFolder, config.cwd)),
    command: movePaths(config.command),
    args: config.args.map(movePaths),
  };
}
