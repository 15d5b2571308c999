import { expect, it } from 'vitest';
import { parseDeclaredVariables } from './declared-variables';

it('reads what an app needs, what has a value, and what it can do without', () => {
  const text = `# Get it at https://example.com/keys?for=you
API_KEY=
GREETING="Good day" # for guests
# MAIL_FROM=
#  GREETING=
PORT=3000
DATA_DIR=
EMPTY=""`;
  expect(parseDeclaredVariables(text)).toEqual([
    { name: 'API_KEY', isRequired: true, fallback: null },
    { name: 'GREETING', isRequired: false, fallback: 'Good day' },
    { name: 'EMPTY', isRequired: true, fallback: null },
    { name: 'MAIL_FROM', isRequired: false, fallback: null },
  ]);
});
