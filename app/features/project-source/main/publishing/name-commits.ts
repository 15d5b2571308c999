/** The maximum number of names in a notice. */
export const MOST_NAMED = 3;

export function nameCommits(commits: readonly { subject: string }[], maximum = MOST_NAMED): string {
  const named = commits.slice(0, maximum).map(({ subject }) => `“${subject}”`);
  return `${named.join(', ')}${commits.length > maximum ? ' and more' : ''}`;
}
