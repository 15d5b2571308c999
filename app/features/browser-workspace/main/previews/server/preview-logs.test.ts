/*
 * Checks how server output is cut into lines and how secrets are removed from those lines. The
 * stream tests feed raw bytes and look at what each chunk completes, while the log tests register
 * secrets for the workspace "w" and format lines for it. One test joins both steps, because the
 * stream must keep enough of a long line for the redaction to recognize a secret at the cut.
 */
import { describe, expect, it } from 'vitest';
import { LogStream, PreviewLogs } from './preview-logs';

const bytes = (text: string) => Buffer.from(text);

function logsFor(...secrets: string[]): PreviewLogs {
  const logs = new PreviewLogs();
  logs.setSensitiveValues('w', secrets);
  return logs;
}

describe('LogStream', () => {
  it('joins lines and characters that were split between chunks', () => {
    const stream = new LogStream();
    // The letter "é" takes two bytes in UTF-8. The first chunk ends after one of them and the
    // second chunk contains only the other, so the decoder has to keep the half character between
    // calls.
    const [a, b] = [bytes('one\r\ntwo é').subarray(0, -1), bytes('é').subarray(-1)];
    expect([stream.push(a, 0), stream.push(b, 0), stream.push(bytes('!\n\nlast'), 0)]).toEqual([
      ['one'],
      [],
      ['two é!', ''],
    ]);
    // The text after the last line break is only returned by `end`. From then on the stream
    // ignores further chunks.
    expect(stream.end(0)).toEqual(['last']);
    expect(stream.push(bytes('late\n'), 0)).toEqual([]);
  });

  it('truncates a line that is too long, and returns the next line completely', () => {
    const stream = new LogStream();
    const long = 'x'.repeat(30_000);
    // The longest secret has 11 characters, so the line keeps 2000 + 10 = 2010 characters. It is
    // returned at once, without waiting for its line break.
    expect(stream.push(bytes(long), 11)).toEqual(['x'.repeat(2010)]);
    expect(stream.push(bytes(`${long}\nnext\n`), 11)).toEqual(['next']);
  });
});

describe('PreviewLogs', () => {
  it.each([
    ['in plain text', 'a b/ü', 'key=a b/ü.', 'key=[REDACTED].'],
    ['only if upper and lower case match', 'Keys', 'keys Keys', 'keys [REDACTED]'],
    ['inside other text', 'key1', '\u001b[32mmykey12', '\u001b[32mmy[REDACTED]2'],
    [
      'of a few characters only if it stands alone',
      '1',
      'line 101 of page 1.',
      'line 101 of page [REDACTED].',
    ],
    ['with escaped characters', 'pa$word', 'PRICE=pa\\$word', 'PRICE=[REDACTED]'],
    [
      'with color codes inside',
      '32',
      '\u001b[0;32m32\u001b[0m 320',
      '\u001b[0;32m[REDACTED]\u001b[0m 320',
    ],
    ['encoded in a URL', 'a b/ü', '?k=a%20b%2f%c3%BC', '?k=[REDACTED]'],
    ['encoded in form data', 'a b/ü', 'k=a+b%2F%C3%BC&c=1', 'k=[REDACTED]&c=1'],
    [
      'with the special characters of regular expressions',
      'a.*$&[',
      'a.*$&[ abc',
      '[REDACTED] abc',
    ],
  ])('removes secrets from the output of a preview server: %s', (_, secret, line, shown) => {
    expect(logsFor(secret).format('w', [line])).toEqual([shown]);
    // Secrets belong to one workspace, so the same line stays unchanged for another one.
    expect(logsFor(secret).format('other', [line])).toEqual([line]);
  });

  it('removes secrets completely if they contain each other or overlap', () => {
    // In the last word, "xabcdx" and "dx12" share the characters "dx". One mark has to cover both,
    // without a rest such as "12".
    expect(logsFor('abcd', 'xabcdx', 'dx12').format('w', ['xabcdx abcd xabcdx12'])).toEqual([
      '[REDACTED] [REDACTED] [REDACTED]',
    ]);
  });

  it('removes a secret completely if a line is truncated within it', () => {
    const secret = 's'.repeat(1000);
    const logs = logsFor(secret);
    const stream = new LogStream();
    // The second secret starts at character 1995, so the log's limit of 2000 falls five characters
    // into it. Those five characters must not remain visible.
    const line = `${secret}${'-'.repeat(995)}${secret}${secret}`;
    const [held = ''] = stream.push(bytes(line), logs.longestSecret('w'));
    expect(logs.format('w', [held])).toEqual([`[REDACTED]${'-'.repeat(995)}[REDACTED]`]);
  });

  it('continues to redact the registered secrets after rejecting an invalid secret', () => {
    const logs = logsFor('former');
    // The last value has only 4097 characters but 8194 bytes, which shows that the limit counts
    // bytes.
    const refused = ['a\nb', 'x'.repeat(8193), 'é'.repeat(4097)];
    for (const value of refused) {
      expect(() => logs.registerSensitiveValues('w', [value])).toThrow(/Multiline|8192-byte/);
    }
    expect(logs.format('w', ['former'])).toEqual(['[REDACTED]']);
  });
});
