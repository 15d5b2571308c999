import { expect, it } from 'vitest';
import { sanitizeMailtoLink } from './mailto-link';

it.each([
  ['mailto:ada@example.com', 'mailto:ada@example.com'],
  [
    'MAILTO:a@x.org,b@x.org?subject=Hi%20you&body=a+b%26c',
    'mailto:a@x.org,b@x.org?subject=Hi%20you&body=a%2Bb%26c',
  ],
  [
    'mailto:a@x.org?attach=/etc/passwd&Subject=Hi&attachment=~/.ssh/id&cc=c@x.org',
    'mailto:a@x.org?subject=Hi',
  ],
  ['mailto:a@x.org%3Fattach=/etc/passwd', 'mailto:a@x.org%3Fattach%3D%2Fetc%2Fpasswd'],
  ['mailto:?subject=Look', 'mailto:?subject=Look'],
  ['mailto:a@x.org?subject=100%%20of%E4', 'mailto:a@x.org?subject=100%25%20of%25E4'],
])('the link %s is passed to the mail program as %s', (link, expected) => {
  expect(sanitizeMailtoLink(new URL(link))).toBe(expected);
});
