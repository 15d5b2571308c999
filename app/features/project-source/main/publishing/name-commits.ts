/** The maximum number of commits that a sentence names. */
export const MOST_NAMED = 3;

export function nameCommits(commits: readonly { subject: string }[]): string {
  const named = commits.slice(0, MOST_NAMED).map(({ subject }) => `“${subject}”`);
  return `${named.join(', ')}${commits.length > MOST_NAMED ? ' and more' : ''}`;
}
