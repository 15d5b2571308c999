import { join } from 'node:path';
import { createSecureContext } from 'node:tls';
import { readFileIfPresent, writePrivateFileAtomically } from '../../../base/node/private-file';

const VALID_YEARS = 30;
const A_DAY_MS = 24 * 60 * 60 * 1000;

export interface HostCertificate {
  /** What clients trust, and nothing else of it: it can vouch for no other host. */
  certificate: string;
  key: string;
}

async function make(now: number): Promise<HostCertificate> {
  // Only the first start needs it, which takes long enough to load.
  const { generate } = await import('selfsigned');
  // A clock that is put back a little must not make it invalid.
  const notBeforeDate = new Date(now - A_DAY_MS);
  const notAfterDate = new Date(notBeforeDate);
  notAfterDate.setFullYear(notAfterDate.getFullYear() + VALID_YEARS);
  const made = await generate([{ name: 'commonName', value: 'Vostrel Git on this computer' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notBeforeDate,
    notAfterDate,
    extensions: [
      { name: 'basicConstraints', cA: false, critical: true },
      { name: 'keyUsage', digitalSignature: true, critical: true },
      { name: 'extKeyUsage', serverAuth: true },
      { name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] },
    ],
  });
  return { certificate: made.cert, key: made.private };
}

function parse(text: string | null): HostCertificate | null {
  try {
    const { certificate, key } = JSON.parse(text ?? '');
    createSecureContext({ cert: certificate, key });
    return { certificate, key };
  } catch {
    return null;
  }
}

/** Made once, and anew when it is damaged: the applications then learn the new one from the service. */
export async function openCertificate(folder: string, now: number): Promise<HostCertificate> {
  const path = join(folder, 'certificate.json');
  const known = parse(await readFileIfPresent(path));
  if (known) return known;
  const made = await make(now);
  await writePrivateFileAtomically(path, JSON.stringify(made));
  return made;
}
