/*
 * Turns the answers of a draft into labelled lines of text, pictures and recordings, and shows
 * them in a dialog. Nested sections are first flattened into one list, so that drawing needs no
 * recursion.
 */
import './kept-answers.css';
import { render } from 'preact';
import { isPlainObject } from '../../commands/base/parameters.ts';
import { isMediaName, kindOfNamed, withoutKind } from '../../edits/media/media-names.ts';
import { valueText } from '../../forms/fields/value-text.ts';
import { openDialog } from '../../platform/widgets/dialog.ts';
import type { FoundDraft } from '../../state/drafts/drafts.ts';

/** "OWNER_NAME" as "Owner name". */
function labelOf(field: string): string {
  // Underscores at the ends become spaces and are trimmed before the first letter is raised, so
  // "_NAME" gives "Name" too.
  const words = field.replaceAll('_', ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1).toLowerCase();
}

/** Sections as answers of their own: "People 2, name". */
function answersIn(label: string, value: unknown): [label: string, text: string][] {
  // An empty list or one of plain values ends here as a single answer.
  if (!Array.isArray(value) || !value.some(isPlainObject)) return [[label, valueText(value)]];
  // Counts from 1 and calls itself for each field: "Pets" within the second of "People" gives
  // "People 2, pets 1, name". A null section adds nothing, and names that start with an underscore
  // are left out.
  return value.flatMap((section, index) =>
    Object.entries(section ?? {}).flatMap(([name, each]) =>
      name.startsWith('_') ? [] : answersIn(`${label} ${index + 1}, ${labelOf(name).toLowerCase()}`, each),
    ),
  );
}

/**
 * Media that isn't an image is taken for a recording; all else is shown as text.
 */
function Answer({ label, text }: { label: string; text: string }) {
  const isPhoto = isMediaName(text) && kindOfNamed(text) === 'image';
  const isRecording = isMediaName(text) && !isPhoto;
  return (
    <li>
      <h3>{label}</h3>
      {isPhoto && <img src={withoutKind(text)} alt="" />}
      {/* biome-ignore lint/a11y/useMediaCaption: nobody has written down what was said. */}
      {isRecording && <audio controls src={withoutKind(text)} />}
      {!isPhoto && !isRecording && <p>{text}</p>}
    </li>
  );
}

/** Shows what was entered into something that this app can't go on with: nothing of it has to be found out twice. */
export async function showAnswers(draft: FoundDraft): Promise<void> {
  // Read before anything is drawn: if this fails, no dialog opens and the caller gets the
  // rejection.
  const answers: [string, unknown][] = await draft.answers();
  const content = document.createElement('div');
  render(
    <div class="kept-answers">
      <p>
        The app has changed since you began this, and can’t open it any more. What you entered is still here.
      </p>
      <ul>
        {answers
          .flatMap(([name, value]) => answersIn(labelOf(name), value))
          .map(([label, text], index) => (
            <Answer key={index} label={label} text={text} />
          ))}
      </ul>
    </div>,
    content,
  );
  // The content is a Preact tree of its own, so it has to be unmounted when the dialog closes.
  openDialog({ title: draft.title, content, onClose: () => render(null, content) });
}
