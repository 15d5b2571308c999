/*
 * Draws the small icon of a link: the site's favicon if there is one and it loads, otherwise a
 * symbol chosen by the link's kind.
 */
import {
  File,
  FileText,
  Folder,
  GitPullRequest,
  Globe,
  Mail,
  MonitorPlay,
  Phone,
} from 'lucide-react';
import { useState } from 'react';
import { GitHubLogo, Icon } from '../../kit';
import type { SmartLink } from '../../services/links/smart-link';
import { useLinkFavicon } from '../../services/links/use-link-favicon';

const ICON_SIZE = 14;

/**
 * Has no entry for `github`, because `KindIcon` draws the logo for it. Any other new kind needs an
 * entry here.
 */
const icons = {
  file: File,
  folder: Folder,
  document: FileText,
  mail: Mail,
  phone: Phone,
  request: GitPullRequest,
  preview: MonitorPlay,
  web: Globe,
};

type LinkKind = SmartLink['kind'] | 'request';

function KindIcon({ kind }: { kind: LinkKind }) {
  return (
    <span className="markdown-link__inline-icon" aria-hidden="true">
      {kind === 'github' ? (
        <GitHubLogo size={ICON_SIZE} />
      ) : (
        <Icon icon={icons[kind]} size={ICON_SIZE} />
      )}
    </span>
  );
}

/** Shows the site's favicon, or an icon for the kind of link if there is none. */
export function SmartLinkIcon({ url, kind }: { url: string; kind: LinkKind }) {
  // Hooks can't be called conditionally, so the kind is passed as a flag: true for `web`, false
  // for `file`.
  const favicon = useLinkFavicon(url, kind === 'web' || kind === 'github');
  const [hasFailed, setFailed] = useState(false);
  if (!favicon || hasFailed) return <KindIcon kind={kind} />;
  // The empty `alt` makes screen readers skip the image, as `aria-hidden` does for the other
  // icons.
  return (
    <img
      className="markdown-link__favicon"
      src={favicon}
      alt=""
      referrerPolicy="no-referrer"
      onError={() => setFailed(true)}
    />
  );
}
