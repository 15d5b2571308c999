import { X509Certificate } from 'node:crypto';
import { join } from 'node:path';
import { createSecureContext } from 'node:tls';
import { readFileIfPresent, writePrivateFileAtomically } from '../../../base/node/private-file';

/** The certificate never expires, and is also valid in the past, because the computer's clock may be wrong. */
const UNLIMITED_VALIDITY = {
  notBeforeDate: new Date('1970-01-01T00:00:00Z'),
  notAfterDate: new Date('9999-12-31T23:59:59Z'),
};

export interface HostCertificate {
  /** The certificate that clients must accept for the git host. It can't be used to sign other certificates. */
  certificate: string;
  key: string;
}

/** Creates a self-signed certificate for the address 127.0.0.1. */
async function createCertificate(): Promise<HostCertificate> {
  // Loads the package only when a certificate has to be created, because loading takes long.
  const { generate } = await import('selfsigned');
  const generated = await generate([{ name: 'commonName', value: 'Local Vostrel Git server' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    ...UNLIMITED_VALIDITY,
    extensions: [
      { name: 'basicConstraints', cA: false, critical: true },
      { name: 'keyUsage', digitalSignature: true, critical: true },
      { name: 'extKeyUsage', serverAuth: true },
      { name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] },
    ],
  });
  return { certificate: generated.cert, key: generated.private };
}

function parse(text: string | null, now: number): HostCertificate | null {
  try {
    const { certificate, key } = JSON.parse(text ?? '');
    createSecureContext({ cert: certificate, key });
    const { validFrom, validTo } = new X509Certificate(certificate);
    const isValid = Date.parse(validFrom) <= now && now <= Date.parse(validTo);
    return isValid ? { certificate, key } : null;
  } catch {
    return null;
  }
}

/** Returns the stored certificate. If it is missing, damaged or invalid, creates a new one. */
export async function loadOrCreateCertificate(
  folder: string,
  now: number,
): Promise<HostCertificate> {
  const path = join(folder, 'certificate.json');
  const storedCertificate = parse(await readFileIfPresent(path), now);
  if (storedCertificate) return storedCertificate;
  const newCertificate = await createCertificate();
  await writePrivateFileAtomically(path, JSON.stringify(newCertificate));
  return newCertificate;
}
