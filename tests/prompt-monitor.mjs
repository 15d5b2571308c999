// Records when each prompt arrives at the agent runtime, and which secret the sender has used. Tests load this file
// with `--import`.
import { appendFileSync } from 'node:fs';
import http2 from 'node:http2';
import { syncBuiltinESMExports } from 'node:module';

const { PROMPTS_FILE } = process.env;

if (PROMPTS_FILE) {
  const { createServer } = http2;
  http2.createServer = (...options) =>
    createServer(...options).on('session', (session) => {
      session.on('stream', (_, headers) => {
        if (headers[':path'].endsWith('/SubmitPrompt')) {
          appendFileSync(PROMPTS_FILE, `${Date.now()} ${headers['vostrel-call-secret']}\n`);
        }
      });
    });
  syncBuiltinESMExports();
}
