import { hasText } from '../../common/non-empty-text';
import { type GitRunOptions, runGit } from './run-git';

export type IdentityPart = 'name' | 'email';

/** What neither the environment nor git's settings say of the user, who commits in this folder. */
export async function findMissingIdentityParts(
  folder: string,
  run: GitRunOptions = {},
): Promise<IdentityPart[]> {
  const { env = process.env } = run;
  const setting = (name: string) => runGit(['config', name], folder, run).catch(() => '');
  const [name, email] = await Promise.all([
    env.GIT_AUTHOR_NAME ?? setting('user.name'),
    env.GIT_AUTHOR_EMAIL ?? setting('user.email'),
  ]);
  const known = { name, email };
  return (['name', 'email'] as const).filter((part) => !hasText(known[part]));
}
