import { join, relative, sep } from 'node:path';
import type { PreviewConfig } from '../../../contract/previews';

/** The recipe for the same project in another folder. */
export function movedRecipe(recipe: PreviewConfig, from: string, to: string): PreviewConfig {
  // With the end of the word, which may name the folder itself.
  const moved = (word: string) =>
    (word + sep)
      .split(from + sep)
      .join(to + sep)
      .slice(0, -1);
  return {
    ...recipe,
    cwd: join(to, relative(from, recipe.cwd)),
    command: moved(recipe.command),
    args: recipe.args.map(moved),
  };
}
