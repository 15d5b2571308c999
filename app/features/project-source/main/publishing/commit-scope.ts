/** Checks that a value is a valid list of files to commit, and returns it. */
export function validateCommitFileScope(scope: unknown): string[] {
  const isList = Array.isArray(scope) && scope.length > 0;
  if (!isList || !scope.every((path) => typeof path === 'string' && path)) {
    throw new Error('An explicit nonempty commit file scope is required.');
  }
  if (new Set(scope).size !== scope.length) {
    throw new Error('Commit file scope contains duplicate paths.');
  }
  return scope;
}

/** Throws unless `scope` lists exactly the files that have changed. */
export function assertExactCommitScope(scope: unknown, changed: readonly string[]): void {
  const expectedPaths = new Set(validateCommitFileScope(scope));
  const changedPaths = new Set(changed);
  if (
    changedPaths.size !== expectedPaths.size ||
    [...changedPaths].some((path) => !expectedPaths.has(path))
  ) {
    throw new Error(
      'The commit file scope does not match all current changes. Inspect staged, unstaged and untracked files, including both rename paths, before committing.',
    );
  }
}
