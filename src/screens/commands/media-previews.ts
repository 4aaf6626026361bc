/** Commands that show the photo of a note, or play its recording. */

import { AbstractCommand, type CommandOutcome } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { getGuid } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { tellUser } from '../../platform/shell/dialogs.ts';
import { mostOfScreen } from '../../platform/shell/screen.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { followWork } from '../../state/other-work.ts';
import { ShowInSurfaceCommand } from '../../surfaces/commands/show-in-surface.ts';
import { loadableAddress } from '../../toolkit/stored-media.ts';

/** Which note is meant, and what is asked about it. */
interface Question {
  resourceName: string;
  key: unknown;
  /**
   * Comma-separated field names, which must include the command's media field, since `show` reads
   * that from the record found.
   */
  fields: string;
}

/** Grows with each tap: on a slow line people tap again, or go on to something else. */
let asked = 0;

/**
 * Common course of both previews: `exec` takes the first record it is given, has the subclass turn
 * it into a question, and fetches the note; `show` then puts the note's media on a surface. Where
 * a run gives up or is overtaken, `commandExecuted` still fires, with `executed` false.
 */
abstract class PreviewCommand extends AbstractCommand {
  readonly commandExecuted = new QelEvent<CommandOutcome>();
  private readonly surface: ShowInSurfaceCommand;
  /** "Photo" or "Audio". */
  protected abstract readonly kind: string;
  /**
   * Field of the note that holds the media; `show` replaces its value by a loadable address.
   */
  protected abstract readonly mediaField: string;

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    // The last two entries stand after the spread, so they win over whatever the parameters say.
    const shown = { ...this.params, ResourceName: '', leadsBack: true };
    this.surface = new ShowInSurfaceCommand(shown, this.context, label);
  }

  protected abstract questionFor(record: DataRecord): Question;

  /**
   * The kind is an argument because the subclass sets its `kind` field only after the base
   * constructors have returned; defaults asked for during construction would find it undefined.
   */
  protected defaultsFor(kind: string): CommandParameters {
    const surfaceName = `Preview${kind}Note`;
    return {
      ConnectionId: 'LOCAL',
      SurfaceName: surfaceName,
      SurfaceType: 'Modal',
      // No element has it, so that a panel is made.
      TargetElementId: surfaceName + getGuid(),
      IsLoaded: 'false',
      UsePassedRecord: 'true',
      Options: { ...mostOfScreen(), title: `${kind} Preview` },
    };
  }

  /** A device without records of its own asks the data service. */
  protected get connectionId(): string {
    const { ConnectionId } = this.params;
    // With the default `LOCAL`, this holds only where a connection of that name is registered;
    // otherwise the application's own connection id is used. It is looked up afresh at each call.
    if (ConnectionId && Connections[ConnectionId]) return ConnectionId;
    return this.context.applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
  }

  protected resolve(resourceName: string): string {
    return resolveFolderAliases(
      resourceName,
      Connections[this.connectionId],
      this.context.applicationObjects,
    );
  }

  /**
   * Needs a `RecordSet` with at least one record; anything else is logged and reported as not
   * executed, without a request.
   */
  override exec(recordSet?: unknown): void {
    const record = recordSet instanceof RecordSet ? recordSet.getByIndex(0) : undefined;
    if (!record) {
      error(`Invalid ${this.kind} recordSet`);
      this.commandExecuted._notify({ self: this, executed: false });
      return;
    }
    const { resourceName, key, fields } = this.questionFor(record);
    const question = {
      datasource: resourceName,
      fields,
      output: 'json',
      orderBy: '_CREATEDDATE',
      query: `_QEL_ID = ${textLiteral(key)}`,
    };
    const endNotice = tellWhenSlow('This is being loaded.', this.label);
    // Both commands share the counter. If a photo tap gets 1 and an audio tap then gets 2, the
    // photo's late answer finds 1 against 2 and opens nothing.
    const own = ++asked;
    // Taken before the request goes out, so that the answer can be checked against what has
    // happened in between.
    const isAwaited = followWork();
    const show = (note: DataRecord) => {
      if (own === asked && isAwaited()) this.show(note);
      else this.commandExecuted._notify({ self: this, executed: false });
    };
    connectionOf(resourceName, this.connectionId).getJson(
      'getquery.aspx',
      question,
      (answer) => {
        // Comes before the check for a newer tap, so that an overtaken request ends its notice
        // too.
        endNotice();
        // No record sets at all, or a first one without a record, both lead to the record that was
        // passed in.
        const [found] = JSON2RecordSet(answer, undefined, resourceName) ?? [];
        show(found?.getByIndex(0) ?? record);
      },
      (failure) => {
        endNotice();
        error(failure);
        // A failed request isn't the end: the passed record may hold the media itself, and then
        // the command still counts as executed.
        show(record);
      },
    );
  }

  /** A note that is still to be sent is known to nobody but this device. */
  private show(note: DataRecord): void {
    // The media field is overwritten below, and the note may be the caller's own record, hence the
    // clone.
    const shown = note.clone();
    const media = loadableAddress(shown.val(this.mediaField), this.context.applicationObjects);
    if (!media) {
      showToast('This could not be loaded. Check the connection and try again.', { header: this.label });
      this.commandExecuted._notify({ self: this, executed: false });
      return;
    }
    shown.val(this.mediaField, media);
    const records = new RecordSet(shown.getCompositeKeyField());
    records.setRecord(shown, true);
    this.surface.exec(records);
    this.commandExecuted._notify({ self: this, executed: true });
  }
}

/** Shows the photo of the note that the record's `NOTE_ID` names. */
export class ShowPhotoCommand extends PreviewCommand {
  protected readonly kind = 'Photo';
  protected readonly mediaField = 'IMAGE_BODY';

  protected override getDefaultParameters(): CommandParameters {
    return { ...this.defaultsFor('Photo'), ResourceName: '' };
  }

  override getName(): string {
    return 'Show Photo Command';
  }

  /**
   * The record passed in only points to the note, so the key is its `NOTE_ID`. A resource name in
   * the parameters takes precedence over the record's own.
   */
  protected override questionFor(record: DataRecord): Question {
    return {
      resourceName: this.resolve(this.params.ResourceName || (record.getResourceName() ?? '')),
      key: record.val('NOTE_ID'),
      fields: '_QEL_ID,IMAGE_BODY,BODY,TITLE,NOTETYPE',
    };
  }
}

/** Plays the recording of a note. */
export class ListenAudioCommand extends PreviewCommand {
  protected readonly kind = 'Audio';
  protected readonly mediaField = 'AUDIO_BODY';

  protected override getDefaultParameters(): CommandParameters {
    return this.defaultsFor('Audio');
  }

  override getName(): string {
    return 'Listen Audio Command';
  }

  override getDTC() {
    return {
      className: 'Custom',
      html: null,
      load: () => tellUser('Not support the modification', 'Listen Audio Command'),
      // Hands the parameters back as they are, since `load` offers no form, only a message.
      getUserInput: () => this.params,
    };
  }

  /**
   * Here the record is the note itself, so its own id is the key, and its resource is the one
   * asked.
   */
  protected override questionFor(record: DataRecord): Question {
    return {
      resourceName: this.resolve(record.getResourceName() ?? ''),
      key: record.val('_QEL_ID'),
      fields: '_QEL_ID,AUDIO_BODY',
    };
  }
}
