import { Qel } from '../../foundation/names/names.ts';
import type { FoundDraft } from '../../state/drafts/drafts.ts';
import { readBack } from '../../state/drafts/written-values.ts';
import { ShowInSurfaceCommand } from './show-in-surface.ts';

/** Opens a card again whose form was being filled in when the app ended. Tells whether it is there. */
export async function resumeCard(found: FoundDraft): Promise<boolean> {
  const { content, textOf } = await found.open();
  const { params, label, records } = readBack(content, textOf);
  // The record is complete, and holds what was entered.
  const own = { ...params, KeyValues: '', QueryString: '', UsePassedRecord: 'true', IsLoaded: 'true' };
  const command = new ShowInSurfaceCommand(own, Qel.CommandContext, label);
  command.former = found;
  return new Promise((resolve) => {
    command.commandExecuted.addCallback(({ executed }) => resolve(executed));
    command.exec(records);
  });
}
