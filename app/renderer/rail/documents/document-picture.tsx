/*
 * Loads an image through the project's file access instead of letting the browser resolve its
 * path, then shows it from an object URL. If reading or decoding fails, the alternative text or
 * the path takes its place.
 */
import { useMemo, useState } from 'react';
import { pathBaseName } from '../../services/links/project-path';
import { usePlatform } from '../../services/platform/platform-provider';
import type { FilePlace } from '../files/file-tabs';
import { useFileTabs } from '../files/file-tabs-context';
import { imageMimeType } from './image-mime-type';
import { getProjectFile } from './opened-file';
import { useFileBytes } from './use-file-bytes';
import { useObjectUrl } from './use-object-url';

interface MarkdownProjectImageProps {
  /** The path of the image, relative to the project folder. */
  path: string;
  alt: string;
}

/** An image from the project, as part of a Markdown document. */
export function MarkdownProjectImage(props: MarkdownProjectImageProps) {
  const { place } = useFileTabs();
  // The key remounts the image when its path changes, so a broken image doesn't mark the next one
  // as broken.
  return place && <PictureAt key={props.path} {...props} place={place} />;
}

function PictureAt({ path, alt, place }: MarkdownProjectImageProps & { place: FilePlace }) {
  const platform = usePlatform();
  const file = useMemo(() => getProjectFile(platform, place, path), [platform, place, path]);
  const { bytes, failure } = useFileBytes(file, 0);
  const [isBroken, setIsBroken] = useState(false);
  // No recorded type is known here, so the extension decides: `a.jpg` gives `image/jpeg`.
  const url = useObjectUrl(bytes, imageMimeType(pathBaseName(path), undefined, false));
  if (failure || isBroken) return <span title={`${path} could not be shown`}>{alt || path}</span>;
  return url && <img src={url} alt={alt} onError={() => setIsBroken(true)} />;
}
