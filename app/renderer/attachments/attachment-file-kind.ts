import { FileArchive, FileMusic, FilePlay, FileText, Presentation } from 'lucide-react';
import { type FileKind, fileKindFromPath, fileKindIcons } from '../identity/file-kind';
import type { IconGlyph } from '../kit';

type Variant = 'video' | 'presentation' | 'audio' | 'archive' | 'document' | FileKind;

interface Rule {
  variant: Variant;
  icon: IconGlyph;
  mimeType?: string;
  name: RegExp;
}

/** Rules that recognize a file by its type or name. The first matching one applies. */
const RULES: Rule[] = [
  {
    variant: 'video',
    icon: FilePlay,
    mimeType: 'video/',
    name: /\.(mp4|mov|webm|mkv|avi)$/i,
  },
  { variant: 'presentation', icon: Presentation, name: /\.(pptx?|odp|key)$/i },
  { variant: 'audio', icon: FileMusic, mimeType: 'audio/', name: /\.(mp3|wav|m4a|ogg|flac)$/i },
  { variant: 'archive', icon: FileArchive, name: /\.(zip|rar|7z|tar|tgz|gz|bz2)$/i },
  { variant: 'document', icon: FileText, name: /\.(docx?|odt|rtf|txt)$/i },
];

/** Returns the icon for a file, and the kind of file on which its design depends. */
export function attachmentFileKind(
  filename: string,
  mimeType: string,
): { icon: IconGlyph; variant: Variant } {
  const type = mimeType.toLowerCase();
  const rule = RULES.find(
    ({ mimeType: start, name }) => (start && type.startsWith(start)) || name.test(filename),
  );
  if (rule) return { icon: rule.icon, variant: rule.variant };
  let variant = fileKindFromPath(filename);
  if (type === 'application/pdf') variant = 'pdf';
  else if (type.startsWith('image/')) variant = 'image';
  return { icon: fileKindIcons[variant], variant };
}
