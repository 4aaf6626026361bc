import { useLayoutEffect, useState } from 'preact/hooks';
import { contentOfMedia } from '../../edits/media/media.ts';
import { mediaKindOf } from '../../edits/media/media-names.ts';
import { isWebAddress } from '../../foundation/connection/addresses.ts';
import { Qel } from '../../foundation/names/names.ts';
import { error } from '../../foundation/util/log.ts';
import { awaitPicture } from '../../platform/line/lost-pictures.ts';
import { loadableAddress } from '../../toolkit/stored-media.ts';
import type { FieldProps } from './types.ts';

/**
 * Where else a photo or recording can be had: a web page may not open the files of the device by their location, and the data
 * service gives out its own only with a session.
 */
async function otherAddressOf(text: string, { applicationObjects }: FieldProps): Promise<string | undefined> {
  const content = await contentOfMedia(text);
  if (content) return content;
  const registry = applicationObjects ?? Qel.CommandContext?.applicationObjects;
  const address = registry && loadableAddress(text, registry);
  return typeof address === 'string' && address !== text ? address : undefined;
}

const NAMES = { image: 'The picture', audio: 'The recording' };

/** The photo that a text names, or a player for the recording. Nothing for an empty text. */
export function MediaView({ field, text }: { field: FieldProps; text: string }) {
  /** What came of a text that can't be shown as it is: null while that is found out, nothing when there is no way. */
  const [other, setOther] = useState<{ text: string; address?: string | null; lost?: string | null }>();
  const isOther = other?.text === text;
  const address = isOther ? other.address : text;
  const kind = mediaKindOf(address ?? '') ?? mediaKindOf(text);
  const lookElsewhere = async () => {
    setOther({ text, address: isOther ? undefined : null });
    const found = isOther ? undefined : await otherAddressOf(text, field).catch(error);
    setOther((now) => (now?.text === text ? { text, address: found || undefined, lost: address } : now));
  };
  // A picture in the web may only have been cut off by a weak line.
  const lost = isOther && address === undefined && kind === 'image' ? other.lost : null;
  useLayoutEffect(() => {
    if (!lost || !isWebAddress(lost)) return undefined;
    return awaitPicture(lost, () => setOther({ text, address: lost }));
  }, [lost, text]);
  // The album's locations don't tell what lies there.
  const isUnknown = text !== '' && !kind && !isOther;
  useLayoutEffect(() => {
    if (isUnknown) lookElsewhere();
  }, [isUnknown, text]);

  if (!text) return null;
  const name = NAMES[kind ?? 'image'];
  if (address === null || isUnknown) {
    return (
      <div class="media-box" role="status" aria-label={`${name} is being read`}>
        <div class="spinner" />
      </div>
    );
  }
  if (!kind || !address) {
    return (
      <div class="media-box">
        <i class={`fa fa-${kind === 'audio' ? 'volume-off' : 'picture-o'}`} aria-hidden="true" />
        <p>{name} is kept, but can’t be shown here.</p>
      </div>
    );
  }
  return kind === 'image' ? (
    <img src={address} alt={field.label ?? ''} onError={lookElsewhere} />
  ) : (
    // biome-ignore lint/a11y/useMediaCaption: nobody has written down what was said.
    <audio controls src={address} aria-label={field.label} onError={lookElsewhere} />
  );
}
