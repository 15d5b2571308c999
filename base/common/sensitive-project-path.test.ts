/*
 * Runs three rules on the same paths to show where they differ. Source code in a folder with a
 * suspicious name only counts for the broadest rule, and the word "token" doesn't count for
 * committed files.
 */
import { expect, it } from 'vitest';
import {
  couldCommittedFileContainSecrets,
  doesPathSuggestSecret,
  isSensitiveProjectPath,
} from './sensitive-project-path';

it.each([
  ['.env', true, true, true],
  ['config/.env.production', true, true, true],
  ['a/.aws/credentials', true, true, true],
  ['deploy/service-account-prod.json', true, true, true],
  ['config/tokens.yaml', true, false, true],
  ['src/styles/tokens.json', true, false, true],
  ['tokens/server.pem', true, true, true],
  ['certs/server.PEM', true, true, true],
  ['secrets/app.txt', true, true, true],
  ['windows\\Secrets\\app.txt', true, true, true],
  ['app/api/token/route.ts', false, false, true],
  ['src\\tokens\\colors.ts', false, false, true],
  ['src/components/credentials/list.tsx', false, false, true],
  ['.env.example', false, false, false],
  ['secrets/.ENV.Sample', false, false, false],
  ['docs/token-guide.md', false, false, false],
  ['docs/credentials.md', false, false, false],
  ['src/environment.ts', false, false, false],
])(
  'classifies the file %s (excluded from backups: %s, could contain committed secrets: %s, hidden from collaborators: %s)',
  (path, ...expected) => {
    // The order must be that of the three expected values in each row. For `config/tokens.yaml`,
    // the second rule sees `config/words.yaml` and returns false, while `tokens/server.pem` still
    // matches by its extension.
    const rules = [isSensitiveProjectPath, couldCommittedFileContainSecrets, doesPathSuggestSecret];
    expect(rules.map((isSecret) => isSecret(path))).toEqual(expected);
  },
);
