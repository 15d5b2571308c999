// Is loaded into the agent runtime, and records when each prompt arrives, and the secret that its sender has used.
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
