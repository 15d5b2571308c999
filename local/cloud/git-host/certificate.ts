import { X509Certificate } from 'node:crypto';
import { join } from 'node:path';
import { createSecureContext } from 'node:tls';
import { readFileIfPresent, writePrivateFileAtomically } from '../../../base/node/private-file';

/** Whatever the clock says: it may be wrong today, and right tomorrow. */
const ALWAYS = {
  notBeforeDate: new Date('1970-01-01T00:00:00Z'),
  notAfterDate: new Date('9999-12-31T23:59:59Z'),
};

export interface HostCertificate {
  /** What clients trust, and nothing else of it: it can vouch for no other host. */
  certificate: string;
  key: string;
}

async function make(): Promise<HostCertificate> {
  // Only the first start needs it, which takes long enough to load.
  const { generate } = await import('selfsigned');
  const made = await generate([{ name: 'commonName', value: 'Vostrel Git on this computer' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    ...ALWAYS,
    extensions: [
      { name: 'basicConstraints', cA: false, critical: true },
      { name: 'keyUsage', digitalSignature: true, critical: true },
      { name: 'extKeyUsage', serverAuth: true },
      { name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] },
    ],
  });
  return { certificate: made.cert, key: made.private };
}

function parse(text: string | null, now: number): HostCertificate | null {
  try {
    const { certificate, key } = JSON.parse(text ?? '');
    createSecureContext({ cert: certificate, key });
    const { validFrom, validTo } = new X509Certificate(certificate);
    const holds = Date.parse(validFrom) <= now && now <= Date.parse(validTo);
    return holds ? { certificate, key } : null;
  } catch {
    return null;
  }
}

/** Made once, and anew when it is damaged or does not hold today: the applications then learn the new one from the service. */
export async function loadOrCreateCertificate(folder: string, now: number): Promise<HostCertificate> {
  const path = join(folder, 'certificate.json');
  const known = parse(await readFileIfPresent(path), now);
  if (known) return known;
  const made = await make();
  await writePrivateFileAtomically(path, JSON.stringify(made));
  return made;
}
