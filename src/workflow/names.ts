/*
 * Publishes the workflow classes and functions under dotted global names, so that they can be
 * found by text instead of by import. It exports nothing: the work happens once, when the module
 * is loaded, and has to be done before anyone looks up one of the names. makeTask depends on this,
 * since it builds its steps from class names.
 */
import { publish, publishAll } from '../foundation/names/names.ts';
import { RunActivityType } from './launcher/run-activity-type.ts';
import { StartWrapper } from './launcher/start-wrapper.ts';
import { WorkflowLauncher } from './launcher/workflow-launcher.ts';
import { evalScript } from './process/expressions.ts';
import { getNextXOR } from './process/way.ts';
import { getCurrentState, getStore } from './state/current-state.ts';
import { workflowReducer } from './state/reducer.ts';
import { Debug } from './state/trace.ts';
import { OnFinish } from './steps/ends.ts';
import { Executed } from './steps/executed.ts';
import { Back, Consecutive, Finish, Next } from './steps/step-actions.ts';
import { handleButton } from './tasks/buttons.ts';
import { CommandWrapper } from './tasks/command-task.ts';
import { CreateRecordWrapper } from './tasks/create-record-task.ts';
import { loadDTCs } from './tasks/description-loader.ts';
import { DTC } from './tasks/descriptions.ts';
import {
  BarcodeReader,
  CreateActivityWrapper,
  DataReportingWrapper,
  RunActivityTypeWrapper,
} from './tasks/device-tasks.ts';
import { InputValidator } from './tasks/form-task.ts';
import { ModalMap } from './tasks/map-task.ts';
import { TakePhoto } from './tasks/photo-task.ts';
import { QueryWrapper } from './tasks/query-task.ts';
import { RenderWrapper } from './tasks/render-task.ts';
import { ExternalScriptWrapper } from './tasks/script-task.ts';
import { ShowInSurfaceCommand } from './tasks/show-record-task.ts';
import { Base } from './tasks/task.ts';
import { TransactRecord } from './tasks/transact-task.ts';
import { TransformRecord } from './tasks/transform-record.ts';
import { TransformRecordWrapper } from './tasks/transform-task.ts';

publish('Qel.MX.Workflow.reducers', workflowReducer);
// The object's keys become the last part of the name, so the shorthand members tie the published
// name to the imported identifier.
publishAll('Qel.Core.Stator', { getCurrentState, getStore });
// The spellings in capitals point to the same classes, so a step made under either name passes the
// same instanceof check.
publishAll('Qel.Cookbook.Action', {
  Executed,
  OnFinish,
  Next,
  NEXT: Next,
  Back,
  BACK: Back,
  Finish,
  FINISH: Finish,
  Consecutive,
});
publish('Qel.Toolkit.Stator.loadDTCs', loadDTCs);
publish('Qel.Toolkit.LeafletDrawingFormat', { GEOJSON: 'GEOJSON' });
publish('Qel.Cookbook.Commands.TransformRecord', TransformRecord);
publish('Qel.Cookbook.Quarro.RunActivityType', RunActivityType);
// Renaming a member breaks lookups without a type error: makeTask asks for StartWrapper,
// ExternalScriptWrapper and ShowInSurfaceCommand here by text, and process files can name others
// as their ClassName. RecordMode is a plain value, not a class.
publishAll('Qel.Cookbook.Stator', {
  DTC,
  Debug,
  WorkflowLauncher,
  BarcodeReader,
  CommandWrapper,
  CreateActivityWrapper,
  CreateRecordWrapper,
  DataReportingWrapper,
  ExternalScriptWrapper,
  ModalMap,
  QueryWrapper,
  RenderWrapper,
  RunActivityTypeWrapper,
  TransformRecordWrapper,
  Base,
  StartWrapper,
  InputValidator,
  TakePhoto,
  TransactRecord,
  ShowInSurfaceCommand,
  evalScript,
  getNextXOR,
  handleButton,
  RecordMode: false,
});
