// Files with every place that names a part. {Name} is such a reference, and Name without braces is equal by chance.
// What is in << and >> goes when the part is deleted.
import { idOf, open as openForm, run, save as saveForm } from '@tarn-forge/testing/form-fixtures'
import { describe, expect, test } from 'vitest'
import {
  makeFormRemoveNodeCommand,
  makeFormRenameCommand,
  undoFormDesignerCommand,
  validateFormDesigner,
} from './form/index'
import { accept } from './result'
import {
  applyDesignerCommand,
  makeRemoveNodeCommand,
  makeSetPropertyCommand,
  undoDesignerCommand,
} from './structured/structured-commands'
import { createDesignerSession, serializeDesigner, validateDesigner } from './structured/structured-session'

/**
 * The name Cust belongs to the form, a method, a table, a grid and a data source, but only
 * references to the data source are in braces. Method source is plain text here, so `Cust.x()`
 * survives a rename. The same element can be a reference in one place and not in another:
 * `GroupBy` names Lines in the grid that contains it but not in the grid Others, and `targetName`
 * is a reference in ChartControl but not in FormPartControl. Marks in double parentheses do for
 * the control Lines what << and >> do for the data source.
 */
const FORM = `<?xml version="1.0" encoding="utf-8"?>
<AxForm xmlns:i="http://www.w3.org/2001/XMLSchema-instance" xmlns="Microsoft.Dynamics.AX.Metadata.V6">
	<Name>Cust</Name>
	<SourceCode>
		<Methods xmlns="">
			<Method>
				<Name>Cust</Name>
				<Source><![CDATA[Cust.x(); Lines.y();]]></Source>
			</Method>
		</Methods>
		<DataSources xmlns="">
<<			<DataSource>
				<Name>{Cust}</Name>
				<Methods>
					<Method>
						<Name>Cust</Name>
						<Source><![CDATA[Cust.x();]]></Source>
					</Method>
				</Methods>
				<Fields />
			</DataSource>
>>			<DataSource>
				<Name>Other</Name>
				<Methods />
				<Fields />
			</DataSource>
		</DataSources>
		<DataControls xmlns="">
			<Control>
				<Name>Cust</Name>
				<Type>Grid</Type>
				<Methods />
			</Control>
((			<Control>
				<Name>{Lines}</Name>
				<Type>Group</Type>
				<Methods />
			</Control>
))		</DataControls>
		<Members xmlns="" />
	</SourceCode>
	<DataSources>
		<AxFormDataSource xmlns="">
			<Name>Other</Name>
			<Table>Cust</Table>
			<Fields />
			<ReferencedDataSources>
				<AxFormReferencedDataSource>
					<Name>Nested</Name>
					<JoinSource>{Cust}</JoinSource>
				</AxFormReferencedDataSource>
			</ReferencedDataSources>
			<JoinSource>{Cust}</JoinSource>
			<DataSourceLinks>
<<				<AxFormDataSourceRootLink>
					<Name>{Cust}</Name>
				</AxFormDataSourceRootLink>
>>				<AxFormDataSourceRootLink>
					<Name>Other</Name>
				</AxFormDataSourceRootLink>
			</DataSourceLinks>
			<DerivedDataSources />
		</AxFormDataSource>
<<		<AxFormDataSource xmlns="">
			<Name>{Cust}</Name>
			<Table>Cust</Table>
			<Fields />
			<ReferencedDataSources />
			<DataSourceLinks />
			<DerivedDataSources />
		</AxFormDataSource>
>>	</DataSources>
	<Design>
		<Caption xmlns="">Cust</Caption>
<<		<DataSource xmlns="">{Cust}</DataSource>
>>((		<DefaultAction xmlns="">{Lines}</DefaultAction>
		<NewRecordAction xmlns="">{Lines}</NewRecordAction>
))<<		<TitleDataSource xmlns="">{Cust}</TitleDataSource>
		<WorkflowDataSource xmlns="">{Cust}</WorkflowDataSource>
>>		<Controls xmlns="">
			<AxFormControl xmlns=""
				i:type="AxFormGridControl">
				<Name>Cust</Name>
				<Type>Grid</Type>
				<FormControlExtension
					i:nil="true" />
				<Controls>
((					<AxFormControl xmlns=""
						i:type="AxFormGroupControl">
						<Name>{Lines}</Name>
						<Type>Group</Type>
						<FormControlExtension
							i:nil="true" />
						<Controls />
						<DataSource>{Cust}</DataSource>
					</AxFormControl>
))					<AxFormControl xmlns=""
						i:type="AxFormStringControl">
						<Name>Text</Name>
<<						<FilterDataSource>{Cust}</FilterDataSource>
						<HyperLinkDataSource>{Cust}</HyperLinkDataSource>
						<PresenceDataSource>{Cust}</PresenceDataSource>
>>						<Type>String</Type>
						<FormControlExtension
							i:nil="true" />
						<DataSource>{Cust}</DataSource>
						<Label>Lines</Label>
					</AxFormControl>
				</Controls>
				<DataSource>{Cust}</DataSource>
((				<DefaultAction>{Lines}</DefaultAction>
				<GroupBy>{Lines}</GroupBy>
))			</AxFormControl>
			<AxFormControl xmlns=""
				i:type="AxFormGridControl">
				<Name>Others</Name>
				<Type>Grid</Type>
				<FormControlExtension
					i:nil="true" />
				<Controls />
				<GroupBy>Lines</GroupBy>
			</AxFormControl>
			<AxFormControl>
				<Name>Filter</Name>
				<FormControlExtension>
					<Name>QuickFilterControl</Name>
					<ExtensionComponents />
					<ExtensionProperties>
						<AxFormControlExtensionProperty>
							<Name>targetControlName</Name>
							<Type>String</Type>
((							<Value>{Lines}</Value>
))						</AxFormControlExtensionProperty>
						<AxFormControlExtensionProperty>
							<Name>defaultColumnName</Name>
							<Type>String</Type>
((							<Value>{Lines}</Value>
))						</AxFormControlExtensionProperty>
						<AxFormControlExtensionProperty>
							<Name>placeholderText</Name>
							<Type>String</Type>
							<Value>Lines</Value>
						</AxFormControlExtensionProperty>
					</ExtensionProperties>
				</FormControlExtension>
			</AxFormControl>
			<AxFormControl>
				<Name>Chart</Name>
				<FormControlExtension>
					<Name>ChartControl</Name>
					<ExtensionComponents />
					<ExtensionProperties>
						<AxFormControlExtensionProperty>
							<Name>parmDataSourceName</Name>
							<Type>String</Type>
<<							<Value>{Cust}</Value>
>>						</AxFormControlExtensionProperty>
						<AxFormControlExtensionProperty>
							<Name>targetName</Name>
							<Type>String</Type>
((							<Value>{Lines}</Value>
))						</AxFormControlExtensionProperty>
					</ExtensionProperties>
				</FormControlExtension>
			</AxFormControl>
			<AxFormControl>
				<Name>Info</Name>
				<FormControlExtension>
					<Name>FormPartControl</Name>
					<ExtensionComponents />
					<ExtensionProperties>
						<AxFormControlExtensionProperty>
							<Name>targetName</Name>
							<Type>String</Type>
							<Value>Lines</Value>
						</AxFormControlExtensionProperty>
					</ExtensionProperties>
				</FormControlExtension>
			</AxFormControl>
		</Controls>
	</Design>
	<Parts>
		<AxFormPartReference xmlns="">
			<Name>Cust</Name>
<<			<DataSource>{Cust}</DataSource>
>>			<MenuItemName>Cust</MenuItemName>
		</AxFormPartReference>
	</Parts>
</AxForm>`

/**
 * `field` belongs to the table with the relation and `related` to the table it points to. The
 * arguments may carry marks, because the result becomes part of `TABLE` before those are stripped.
 * The name Id is fixed and is not a reference.
 */
const constraint = (field: string, related: string) => `<AxTableRelationConstraint xmlns=""
						i:type="AxTableRelationConstraintField">
						<Name>Id</Name>
						<Field>${field}</Field>
						<RelatedField>${related}</RelatedField>
					</AxTableRelationConstraint>`

/**
 * Deleting the field Id sets off a chain. IdIdx has no other field and goes, and with it
 * ClusteredIndex and PrimaryIndex. The relation Parent points back to this table, spelled "trip",
 * and loses its only constraint, so it goes along with its delete action and the RelationContext.
 * OtherIdx and the relation Car keep a field and stay. The full-text index Unused stays too, as it
 * was empty from the start. Car's related field Id and its index IdIdx are equal by chance.
 */
const TABLE = `<?xml version="1.0" encoding="utf-8"?>
<AxTable xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
	<Name>Trip</Name>
	<SourceCode>
		<Methods />
	</SourceCode>
	<Label>Id</Label>
<<	<TitleField1>{Id}</TitleField1>
>>	<TitleField2>Other</TitleField2>
<<	<ClusteredIndex>IdIdx</ClusteredIndex>
	<CountryRegionContextField>{Id}</CountryRegionContextField>
>>	<InstanceRelationType>{Id}</InstanceRelationType>
<<	<PrimaryIndex>IdIdx</PrimaryIndex>
>>	<ReplacementKey>OtherIdx</ReplacementKey>
	<DeleteActions>
<<		<AxTableDeleteAction>
			<Name>Trip</Name>
			<Relation>Parent</Relation>
			<Table>Trip</Table>
		</AxTableDeleteAction>
>>		<AxTableDeleteAction>
			<Name>Lines</Name>
			<Relation>Parent</Relation>
			<Table>Lines</Table>
		</AxTableDeleteAction>
	</DeleteActions>
	<FieldGroups>
		<AxTableFieldGroup>
			<Name>Id</Name>
			<Fields>
<<				<AxTableFieldGroupField>
					<DataField>{Id}[2]</DataField>
				</AxTableFieldGroupField>
>>				<AxTableFieldGroupField>
					<DataField>Other</DataField>
				</AxTableFieldGroupField>
			</Fields>
		</AxTableFieldGroup>
	</FieldGroups>
	<Fields>
<<		<AxTableField xmlns=""
			i:type="AxTableFieldString">
			<Name>{Id}</Name>
			<Label>Id</Label>
		</AxTableField>
>>		<AxTableField xmlns=""
			i:type="AxTableFieldReal">
			<Name>Other</Name>
<<			<AliasFor>{Id}</AliasFor>
			<CountryRegionContextField>{Id}</CountryRegionContextField>
>>			<Label>Id</Label>
<<			<RelationContext>Parent</RelationContext>
			<CorrectionFlagField>{Id}</CorrectionFlagField>
			<CurrencyCodeField>{Id}</CurrencyCodeField>
			<CurrencyDateField>{Id}</CurrencyDateField>
>>		</AxTableField>
	</Fields>
	<FullTextIndexes>
<<		<AxTableFullTextIndex>
			<Name>Text</Name>
			<Fields>
				<AxTableIndexField>
					<DataField>{Id}</DataField>
				</AxTableIndexField>
			</Fields>
		</AxTableFullTextIndex>
>>		<AxTableFullTextIndex>
			<Name>Unused</Name>
			<Fields />
		</AxTableFullTextIndex>
	</FullTextIndexes>
	<Indexes>
<<		<AxTableIndex>
			<Name>IdIdx</Name>
			<Fields>
				<AxTableIndexField>
					<DataField>{Id}</DataField>
				</AxTableIndexField>
			</Fields>
		</AxTableIndex>
>>		<AxTableIndex>
			<Name>OtherIdx</Name>
			<Fields>
				<AxTableIndexField>
					<DataField>Other</DataField>
				</AxTableIndexField>
<<				<AxTableIndexField>
					<DataField>{Id}</DataField>
				</AxTableIndexField>
>>			</Fields>
		</AxTableIndex>
	</Indexes>
	<Mappings>
		<AxTableMapping>
			<MappingTable>Map</MappingTable>
			<Connections>
				<AxTableMappingConnection>
					<MapField>Id</MapField>
<<					<MapFieldTo>{Id}</MapFieldTo>
>>				</AxTableMappingConnection>
			</Connections>
		</AxTableMapping>
	</Mappings>
	<Relations>
<<		<AxTableRelation xmlns=""
			i:type="AxTableRelationForeignKey">
			<Name>Parent</Name>
			<RelatedTable>trip</RelatedTable>
			<Constraints>
				${constraint('Other', '{Id}')}
			</Constraints>
			<Index>IdIdx</Index>
		</AxTableRelation>
>>		<AxTableRelation xmlns=""
			i:type="AxTableRelationForeignKey">
			<Name>Car</Name>
			<RelatedTable>Car</RelatedTable>
			<Constraints>
				${constraint('Other', 'Id')}
<<				${constraint('{Id}', 'Id')}
>>			</Constraints>
			<Index>IdIdx</Index>
		</AxTableRelation>
	</Relations>
	<StateMachines>
		<AxStateMachine>
			<Name>States</Name>
			<DataField>{Id}</DataField>
			<States />
		</AxStateMachine>
	</StateMachines>
</AxTable>`

/**
 * Gives the file as it would be on disk. Since all braces and doubled parentheses are removed, the
 * fixtures can't contain any as real content.
 */
const withoutMarks = (text: string) => text.replace(/<<|>>|\(\(|\)\)|[{}]/g, '')
/**
 * The references are replaced first, while their braces still tell them from equal names. Thus
 * `{Id}[2]` becomes `New[2]`, and `{Lines}` becomes plain Lines when Cust is renamed.
 */
const withNewName = (text: string, name: string) => withoutMarks(text.replaceAll(`{${name}}`, 'New'))
/**
 * The marks stand at the start of lines, so a removed block takes its indentation and line break
 * along. The match is non-greedy and ends at the next closing mark, so blocks of one kind can't be
 * nested.
 */
const withoutPart = (text: string, parts: RegExp) => withoutMarks(text.replace(parts, ''))

// The last column has the first quoted word of each message expected after the deletion. Five
// references to Cust have no deletion marks, the `DataSource` of three controls and two
// `JoinSource` elements, and there are five messages. All those to Lines are marked, so nothing is
// left to report.
describe.each([
  ['Cust', 'data source', /<<[\s\S]*?>>/g, ['Cust', 'Lines', 'Text', 'Other', 'Other']],
  ['Lines', 'control', /\(\([\s\S]*?\)\)/g, []],
])('the form\'s references to "%s"', (name, noun, parts, dangling) => {
  const start = () => {
    const session = openForm(withoutMarks(FORM))
    const { nodes } = session.document
    // The data source is taken by its id, since a grid is called Cust as well. It is the second
    // data source in `FORM`, after Other, so reordering them there would pick the wrong node.
    return { session, node: nodes[noun === 'control' ? idOf(session, name) : 'ds1']! }
  }

  test('get its new name', () => {
    const { session, node } = start()
    expect(run(session, accept(makeFormRenameCommand(session, node, 'New')))).toBeUndefined()
    // The whole text is compared, so a changed chance match or a reformatted tag fails the test as
    // much as a missed reference.
    expect(saveForm(session)).toBe(withNewName(FORM, name))
    undoFormDesignerCommand(session)
    expect(saveForm(session)).toBe(withoutMarks(FORM))
  })

  test('go with it, or are reported', () => {
    const { session, node } = start()
    expect(run(session, makeFormRemoveNodeCommand(session, node.id))).toBeUndefined()
    expect(saveForm(session)).toBe(withoutPart(FORM, parts))
    // This has to run before the undo, which brings the deleted part back.
    expect(validateFormDesigner(session).map(({ message }) => /"(\w+)"/.exec(message)?.[1])).toEqual(dangling)
    undoFormDesignerCommand(session)
    expect(saveForm(session)).toBe(withoutMarks(FORM))
  })
})

describe("a table's references to a field", () => {
  const start = () => {
    // Each test opens its own session, so the commands and undo steps of one can't affect another.
    const opened = createDesignerSession(withoutMarks(TABLE), {
      targetElementName: '',
      model: '',
      module: '',
    })
    if (!opened.ok) throw new Error(opened.reason)
    const session = opened.value
    return { session, save: () => serializeDesigner(session) }
  }

  test('get its new name', () => {
    const { session, save } = start()
    // `f0` is the field Id, the first in `TABLE`.
    const rename = makeSetPropertyCommand(session, 'f0', 'Name', 'New')
    // If the command can't be made, this is `false`, which fails the match too.
    expect(rename.ok && applyDesignerCommand(session, rename.value)).toMatchObject({ ok: true })
    expect(save()).toMatchObject({ xml: withNewName(TABLE, 'Id') })
    undoDesignerCommand(session)
    expect(save()).toMatchObject({ xml: withoutMarks(TABLE) })
  })

  test('go with it, as do the indexes and relations without fields and what names those', () => {
    const { session, save } = start()
    const remove = makeRemoveNodeCommand(session, 'f0')
    expect(remove.ok && applyDesignerCommand(session, remove.value)).toMatchObject({ ok: true })
    // Only `xml` is compared, but it must be there, so the references that are reported below must
    // not block the save.
    expect(save()).toMatchObject({ xml: withoutPart(TABLE, /<<[\s\S]*?>>/g) })
    // InstanceRelationType and the state machine's DataField have braces but no deletion marks:
    // they follow a rename, yet keep the old name after a deletion and are reported. The third
    // message is about the deletion itself and names the index and the relation that went along.
    expect(validateDesigner(session).map(({ message }) => message)).toEqual([
      'InstanceRelationType of "Trip" references field "Id", which does not exist on the table.',
      'DataField of "States" references field "Id", which does not exist on the table.',
      expect.stringMatching(/^Field "Id" was deleted\. .* unique index "IdIdx", relation "Parent"/),
    ])
    // A single undo has to restore the field and everything that was deleted with it, each in its
    // old place.
    undoDesignerCommand(session)
    expect(save()).toMatchObject({ xml: withoutMarks(TABLE) })
  })
})
