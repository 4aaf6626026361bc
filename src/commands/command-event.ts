/** Name of the registry's event that announces each run of a command. */
export const COMMAND_EVENT = 'CommandExecuteEvent';

/** What is announced each time the user runs a command. */
export interface CommandNotice {
  command: { id?: string | null; [member: string]: any };
  /** Id of the button or surface that ran it. */
  source?: string;
  params?: unknown;
}
