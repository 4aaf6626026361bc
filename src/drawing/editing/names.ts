/*
 * Hands the handle, selection and command classes to the name registry under dotted names when the
 * module is loaded. It exports nothing, so importing it for that effect is enough.
 */
import { publish, publishAll } from '../../foundation/names/names.ts';
import { EditCommand } from './edit-command.ts';
import { AppCommand, CommandList } from './handle-menus.ts';
import {
  AnchorHandle,
  DisplayHandle,
  GeometryHandle,
  Handle,
  InsertVertexHandle,
  RotationHandle,
  VertexHandle,
} from './handles.ts';
import { SelectionSet } from './selection-set.ts';

publishAll('Qel.Core.Geometry', {
  AnchorHandle,
  DisplayHandle,
  GeometryHandle,
  Handle,
  InsertVertexHandle,
  RotationHandle,
  VertexHandle,
});
publish('Qel.Core.Drawing.SelectionSet', SelectionSet);
publishAll('Qel.Command', { AppCommand, CommandList, EditCommand });
