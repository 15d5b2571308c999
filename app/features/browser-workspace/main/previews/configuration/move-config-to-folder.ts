import { join, relative, sep } from 'node:path';
import type { PreviewConfig } from '../../../contract/previews';

/** Adapts a preview configuration to another folder of the same project. */
export function adaptPreviewConfigToFolder(
  config: PreviewConfig,
  fromFolder: string,
  toFolder: string,
): PreviewConfig {
  // The added separator ensures that a text with the folder's own path is changed too, but not one with "/shop-old" for
  // the folder "/shop".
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
