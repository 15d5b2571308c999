import { expect, it } from 'vitest';
import { parseEnvExample } from './declared-variables';

it('parseEnvExample distinguishes required variables, variables with a default, and optional ones', () => {
  const text = `# Get it at https://example.com/keys?for=you
API_KEY=
GREETING="Good day" # for guests
# MAIL_FROM=
#  GREETING=
PORT=3000
DATA_DIR=
EMPTY=""`;
  expect(parseEnvExample(text)).toEqual([
    { name: 'API_KEY', isRequired: true, fallback: null },
    { name: 'GREETING', isRequired: false, fallback: 'Good day' },
    { name: 'EMPTY', isRequired: true, fallback: null },
    { name: 'MAIL_FROM', isRequired: false, fallback: null },
  ]);
});

it.each([
  'your-api-key-here',
  'YOUR_API_KEY',
  'https://your-project.example.com',
  'changeme',
  'xxx',
  'sk-xxxxxxxx',
  '<your key>',
  'postgres://<user>:<password>@localhost/app',
  'replace-with-key',
  'paste_key_here',
  'sk-...',
  'your api key here',
])('a variable with the placeholder “%s” counts as required', (value) => {
  expect(parseEnvExample(`KEY="${value}"`)).toMatchObject([{ isRequired: true }]);
});

it.each([
  'Write your name here',
  'Shop <shop@example.com>',
  'exchange-members',
  'Your shop for bikes',
  'Loading...',
  'https://here.example',
  'postgres://user:password@localhost/app',
  'XXXL',
  'sk-test-4242',
  'http://localhost:3000',
])('a variable with the default value “%s” does not count as required', (value) => {
  expect(parseEnvExample(`KEY="${value}"`)).toMatchObject([{ isRequired: false }]);
});
