/*
 * Passes encoded command output through `Credentials.redact` with four secrets in turn, and checks
 * that the text around each one survives.
 */
import { expect, it } from 'vitest';
import { createGitTokenIssuer } from '../cloud/git-host/git-tokens';
import type { CloudContext } from '../cloud/service-module';
import { Credentials } from './credentials';

it('the output of a command contains none of the user’s credentials', async () => {
  const credentials = new Credentials();
  const context = { now: Date.now, keyFor: () => new Uint8Array(32) } as unknown as CloudContext;
  const holder = { userId: 'ada', sessionId: 'one', projectId: 'proj_1' };
  const { token } = await createGitTokenIssuer(context).issue(holder);
  credentials.addSecret('sk-of-the-user');
  // None of these is given to `addSecret`, so only the token pattern can remove them.
  const printed = [token, `ghu_${'a1'.repeat(18)}`, `github_pat_${'a1_'.repeat(12)}`];
  for (const secret of [...printed, 'sk-of-the-user']) {
    // Encoding turns the line break before the secret into a backslash and an `n`, so a letter
    // directly precedes the secret when `redact` searches.
    const message = JSON.stringify({ text: `username=ada\n${secret}\nExit code 0.` });
    expect(JSON.parse(credentials.redact(message))).toEqual({
      text: 'username=ada\n[redacted]\nExit code 0.',
    });
  }
});
