/** The maximum number of commits that a sentence names. */
export const MAX_NAMED_COMMITS = 3;

export function formatCommitSubjects(commits: readonly { subject: string }[]): string {
  const quotedSubjects = commits.slice(0, MAX_NAMED_COMMITS).map(({ subject }) => `“${subject}”`);
  return `${quotedSubjects.join(', ')}${commits.length > MAX_NAMED_COMMITS ? ' and more' : ''}`;
}
