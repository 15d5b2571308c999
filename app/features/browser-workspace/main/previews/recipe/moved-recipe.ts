import { join, relative, sep } from 'node:path';
import type { PreviewConfig } from '../../../contract/previews';

/** The recipe for the same project in another folder. */
export function movedRecipe(recipe: PreviewConfig, from: string, to: string): PreviewConfig {
  const moved = (word: string) => word.replaceAll(from + sep, to + sep);
  return {
    ...recipe,
    cwd: join(to, relative(from, recipe.cwd)),
    command: moved(recipe.command),
    args: recipe.args.map(moved),
  };
}
