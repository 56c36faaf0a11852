import type { XmlNode } from '../object-tree'
import type { CanvasNode, NodeGeometry, PropertyValue } from './document'

export interface SetPropertyCommand {
  type: 'set-property'
  nodeId: string
  key: string
  /** Without a value, the command removes the key. */
  value?: PropertyValue
  previousValue?: PropertyValue
}

/** Replaces the XML that the properties of a node don't model, or that of the element outside all nodes. */
export interface SetRawCommand {
  type: 'set-raw'
  /** `STRUCTURED_ROOT_NODE_ID` for the element itself. */
  nodeId: string
  raw: XmlNode
  previousRaw: XmlNode
}

export interface MoveNodeCommand {
  type: 'move-node'
  nodeId: string
  geometry: NodeGeometry
  previousGeometry: NodeGeometry
}

export interface ReparentNodeCommand {
  type: 'reparent-node'
  nodeId: string
  /** Null is the top level. */
  parentId: string | null
  index: number
  previousParentId: string | null
  previousIndex: number
}

export interface AddNodeCommand {
  type: 'add-node'
  node: CanvasNode
  index: number
}

export interface RemoveNodeCommand {
  type: 'remove-node'
  node: CanvasNode
  parentId: string | null
  index: number
}

/** Applies its commands in order: all of them or none. */
export interface CompositeCommand {
  type: 'composite'
  commands: SingleCommand[]
}

export type SingleCommand =
  | SetPropertyCommand
  | SetRawCommand
  | MoveNodeCommand
  | ReparentNodeCommand
  | AddNodeCommand
  | RemoveNodeCommand

/** One undoable edit. Every command carries what its inverse needs. */
export type DesignerCommand = SingleCommand | CompositeCommand

export function invertCommand(command: SingleCommand): SingleCommand
export function invertCommand(command: DesignerCommand): DesignerCommand
export function invertCommand(command: DesignerCommand): DesignerCommand {
  switch (command.type) {
    case 'set-property':
      return { ...command, value: command.previousValue, previousValue: command.value }
    case 'set-raw':
      return { ...command, raw: command.previousRaw, previousRaw: command.raw }
    case 'move-node':
      return { ...command, geometry: command.previousGeometry, previousGeometry: command.geometry }
    case 'reparent-node':
      return {
        ...command,
        parentId: command.previousParentId,
        index: command.previousIndex,
        previousParentId: command.parentId,
        previousIndex: command.index,
      }
    case 'add-node':
      return {
        type: 'remove-node',
        node: command.node,
        parentId: command.node.parentId,
        index: command.index,
      }
    case 'remove-node':
      return { type: 'add-node', node: command.node, index: command.index }
    case 'composite':
      return {
        type: 'composite',
        commands: command.commands.map((member) => invertCommand(member)).reverse(),
      }
  }
}

/** Returns a composite of the commands, or the command itself if there is only one. */
export function composeCommands(...commands: SingleCommand[]): DesignerCommand {
  return commands.length === 1 ? commands[0]! : { type: 'composite', commands }
}

/** Returns the members of a composite, or the command itself. */
export function membersOf(command: DesignerCommand): SingleCommand[] {
  return command.type === 'composite' ? command.commands : [command]
}
