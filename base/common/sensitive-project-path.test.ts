import { expect, it } from 'vitest';
import { isSensitiveProjectPath } from './sensitive-project-path';

it.each([
  ['.env', true],
  ['config/.env.production', true],
  ['a/.aws/credentials', true],
  ['deploy/service-account-prod.json', true],
  ['config/tokens.yaml', true],
  ['certs/server.PEM', true],
  ['secrets/app.txt', true],
  ['windows\\Secrets\\app.txt', true],
  ['.env.example', false],
  ['secrets/.ENV.Sample', false],
  ['docs/token-guide.md', false],
  ['docs/credentials.md', false],
  ['src/environment.ts', false],
])('%s may hold a secret: %s', (path, expected) => {
  expect(isSensitiveProjectPath(path)).toBe(expected);
});
