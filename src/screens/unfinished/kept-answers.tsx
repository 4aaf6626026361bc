import './kept-answers.css';
import { render } from 'preact';
import { openDialog } from '../../platform/widgets/dialog.ts';
import type { FoundDraft } from '../../state/drafts/drafts.ts';

const PHOTO = /^(image:\/\/)?(data:image\/|file:\/\/)/i;

/** "OWNER_NAME" as "Owner name". */
function labelOf(field: string): string {
  const words = field.replaceAll('_', ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1).toLowerCase();
}

function Answer({ name, value }: { name: string; value: string }) {
  return (
    <li>
      <h3>{labelOf(name)}</h3>
      {PHOTO.test(value) ? <img src={value.replace(/^image:\/\//i, '')} alt="" /> : <p>{value}</p>}
    </li>
  );
}

/** Shows what was entered into something that this app can't go on with: nothing of it has to be found out twice. */
export async function showAnswers(draft: FoundDraft): Promise<void> {
  const answers: [string, unknown][] = await draft.answers();
  const content = document.createElement('div');
  render(
    <div class="kept-answers">
      <p>
        The app has changed since you began this, and can’t open it any more. What you entered is still here.
      </p>
      <ul>
        {answers.map(([name, value], index) => (
          <Answer key={index} name={name} value={String(value)} />
        ))}
      </ul>
    </div>,
    content,
  );
  openDialog({ title: draft.title, content, onClose: () => render(null, content) });
}
