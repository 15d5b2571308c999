import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { generate } from 'selfsigned';

/** Starts an HTTPS server with its own certificate, which simulates the preview of a sandbox. */
export async function startPreviewServer(folder: string) {
  const altNames = [{ type: 7 as const, ip: '127.0.0.1' }];
  const made = await generate([{ name: 'commonName', value: 'Previews' }], {
    extensions: [{ name: 'subjectAltName', altNames }],
  });
  const certificate = join(folder, 'previews.pem');
  await writeFile(certificate, made.cert);
  const server = createServer({ key: made.private, cert: made.cert }, (_request, response) => {
    response.setHeader('Content-Type', 'text/html').end('<title>The shop in the cloud</title>');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The path of the certificate, which Node.js programs trust through `NODE_EXTRA_CA_CERTS`. */
    certificate,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
