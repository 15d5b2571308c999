// Preloaded into the agent runtime: writes down when each prompt has reached it, and the secret that its
// caller has shown.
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
