import { useObjectUrl } from './use-object-url';

/** The browser's viewer reads on from an address that the page no longer shows. */
const REVOKE_DELAY_MS = 30_000;

interface PdfFrameProps {
  bytes: Uint8Array<ArrayBuffer>;
  title: string;
  /** What the viewer shows of itself. */
  fragment?: string;
}

export function PdfFrame({ bytes, title, fragment = '' }: PdfFrameProps) {
  const url = useObjectUrl(bytes, 'application/pdf', REVOKE_DELAY_MS);
  return url && <iframe className="file-preview__frame" src={url + fragment} title={title} />;
}
